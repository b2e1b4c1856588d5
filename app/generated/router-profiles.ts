/**
 * The recommended router ladder of each provider that has one. Data, not logic: a release replaces this file whole, and
 * nothing changes it at run time.
 */
import type { RouterTierLadder } from "../profile/catalogs/router-tiers.ts";

export const ROUTER_PROFILES: Readonly<Record<string, RouterTierLadder>> = {
  cindervault: {
    c0: {
      provider: "cindervault",
      model: "qwen3.7-flash",
      description: "Fast Qwen3.7 Flash route for trivial chat, short rewrites, extraction, low-risk simple Q&A, and lightweight coding",
    },
    c1: {
      provider: "cindervault",
      model: "deepseek-v4-flash-0731",
      description: "Balanced DeepSeek V4 Flash 0731 route for normal agent work, everyday coding, research, and tool use",
    },
    c2: {
      provider: "cindervault",
      model: "deepseek-v4-pro-0813",
      description: "Strong DeepSeek V4 Pro 0813 route for complex multi-step work, debugging, analysis, and long tool chains",
    },
    c3: {
      provider: "cindervault",
      model: "kimi-k3",
      description: "Highest Kimi K3 route for the hardest planning, architecture, deep review, and demanding coding",
      ensembleEnabled: false,
    },
    image_model: {
      provider: "cindervault",
      model: "kimi-k2.6",
      description: "Image model: vision-capable route for user-supplied image attachments, screenshots, diagrams, and visual question answering",
      imageOnly: true,
    },
  },
  openrouter: {
    c0: {
      provider: "openrouter",
      model: "qwen/qwen3.7-flash",
      description: "Fast Qwen3.7 Flash route for trivial chat, short rewrites, extraction, low-risk simple Q&A, and lightweight coding",
      thinkingLevel: "high",
    },
    c1: {
      provider: "openrouter",
      model: "deepseek/deepseek-v4-flash",
      description: "Balanced DeepSeek V4 Flash route for normal agent work, everyday coding, research, and tool use",
      thinkingLevel: "high",
    },
    c2: {
      provider: "openrouter",
      model: "deepseek/deepseek-v4-pro",
      description: "Strong DeepSeek V4 Pro route for complex multi-step work, debugging, analysis, and long tool chains",
      thinkingLevel: "high",
    },
    c3: {
      provider: "openrouter",
      model: "moonshotai/kimi-k3",
      description: "Highest Kimi K3 route for the hardest planning, architecture, deep review, and demanding coding",
      thinkingLevel: "high",
    },
    image_model: {
      provider: "openrouter",
      model: "moonshotai/kimi-k2.6",
      description: "Image model: vision-capable route for user-supplied image attachments, screenshots, diagrams, and visual question answering",
      thinkingLevel: "medium",
      imageOnly: true,
    },
  },
  dashscope: {
    c0: {
      provider: "dashscope",
      model: "qwen3.6-flash",
      description: "DashScope fast route: Qwen3.6 Flash for simple and low-latency work.",
    },
    c1: {
      provider: "dashscope",
      model: "qwen3.7-plus",
      description: "DashScope balanced route: Qwen3.7 Plus for normal agent work.",
    },
    c2: {
      provider: "dashscope",
      model: "qwen3.7-max",
      description: "DashScope strong route: Qwen3.7 Max for complex multi-step work.",
    },
    c3: {
      provider: "dashscope",
      model: "qwen3.7-max",
      description: "DashScope highest route: Qwen3.7 Max for the hardest planning, review and coding.",
    },
  },
  qianfan: {
    c0: {
      provider: "qianfan",
      model: "ernie-4.5-turbo-128k",
      description: "Qianfan fast route: ERNIE 4.5 Turbo for simple and low-latency work.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "qianfan",
      model: "ernie-4.5-turbo-128k",
      description: "Qianfan balanced route: ERNIE 4.5 Turbo for normal agent work.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "qianfan",
      model: "ernie-4.5-turbo-128k",
      description: "Qianfan strong route: ERNIE 4.5 Turbo for complex multi-step work.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "qianfan",
      model: "ernie-4.5-turbo-128k",
      description: "Qianfan highest route: ERNIE 4.5 Turbo for the hardest planning, review and coding.",
      thinkingLevel: "high",
    },
    image_model: {
      provider: "qianfan",
      model: "ernie-4.5-turbo-vl-32k",
      description: "Qianfan image route: ERNIE 4.5 Turbo VL for image attachments and screenshots.",
      thinkingLevel: "medium",
      imageOnly: true,
    },
  },
  byteplus: {
    c0: {
      provider: "byteplus",
      model: "seed-2-0-lite-260228",
      description: "BytePlus fast route: Seed 2.0 Lite for simple and low-latency work.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "byteplus",
      model: "seed-2-0-lite-260228",
      description: "BytePlus balanced route: Seed 2.0 Lite for normal agent work.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "byteplus",
      model: "seed-2-0-lite-260228",
      description: "BytePlus strong route: Seed 2.0 Lite for complex multi-step work.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "byteplus",
      model: "seed-2-0-lite-260228",
      description: "BytePlus highest route: Seed 2.0 Lite for the hardest planning, review and coding.",
      thinkingLevel: "high",
    },
  },
  deepseek: {
    c0: {
      provider: "deepseek",
      model: "deepseek-flash",
      description: "DeepSeek fast route: DeepSeek Flash for simple and low-latency work.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "deepseek",
      model: "deepseek-flash",
      description: "DeepSeek balanced route: DeepSeek Flash for normal agent work.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "deepseek",
      model: "deepseek-v4-pro",
      description: "DeepSeek strong route: DeepSeek V4 Pro for complex multi-step work.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "deepseek",
      model: "deepseek-v4-pro",
      description: "DeepSeek highest route: DeepSeek V4 Pro for the hardest planning, review and coding.",
      thinkingLevel: "high",
    },
  },
  gemini: {
    c0: {
      provider: "gemini",
      model: "gemini-3.1-flash-lite",
      description: "Gemini fast route: Gemini 3.1 Flash-Lite for simple and low-latency work.",
    },
    c1: {
      provider: "gemini",
      model: "gemini-3.5-flash",
      description: "Gemini balanced route: Gemini 3.5 Flash for normal agent work.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "gemini",
      model: "gemini-3.1-pro-preview",
      description: "Gemini strong route: Gemini 3.1 Pro for complex multi-step work.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "gemini",
      model: "gemini-3.1-pro-preview",
      description: "Gemini highest route: Gemini 3.1 Pro for the hardest planning, review and coding.",
      thinkingLevel: "high",
    },
  },
  kimi_coding_anthropic: {
    c0: {
      provider: "kimi_coding_anthropic",
      model: "kimi-for-coding",
      description: "Kimi Coding fast route.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "kimi_coding_anthropic",
      model: "kimi-for-coding",
      description: "Kimi Coding balanced route.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "kimi_coding_anthropic",
      model: "kimi-for-coding",
      description: "Kimi Coding strong route.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "kimi_coding_anthropic",
      model: "kimi-for-coding",
      description: "Kimi Coding highest route.",
      thinkingLevel: "high",
    },
  },
  kimi_coding_openai: {
    c0: {
      provider: "kimi_coding_openai",
      model: "kimi-for-coding",
      description: "Kimi Coding fast route.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "kimi_coding_openai",
      model: "kimi-for-coding",
      description: "Kimi Coding balanced route.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "kimi_coding_openai",
      model: "kimi-for-coding",
      description: "Kimi Coding strong route.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "kimi_coding_openai",
      model: "kimi-for-coding",
      description: "Kimi Coding highest route.",
      thinkingLevel: "high",
    },
  },
  mimo_anthropic: {
    c0: {
      provider: "mimo_anthropic",
      model: "mimo-v2.5",
      description: "MiMo fast route.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "mimo_anthropic",
      model: "mimo-v2.5",
      description: "MiMo balanced route.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "mimo_anthropic",
      model: "mimo-v2.5-pro",
      description: "MiMo strong route.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "mimo_anthropic",
      model: "mimo-v2.5-pro",
      description: "MiMo highest route.",
      thinkingLevel: "high",
    },
  },
  mimo_openai: {
    c0: {
      provider: "mimo_openai",
      model: "mimo-v2.5",
      description: "MiMo fast route.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "mimo_openai",
      model: "mimo-v2.5",
      description: "MiMo balanced route.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "mimo_openai",
      model: "mimo-v2.5-pro",
      description: "MiMo strong route.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "mimo_openai",
      model: "mimo-v2.5-pro",
      description: "MiMo highest route.",
      thinkingLevel: "high",
    },
  },
  minimax: {
    c0: {
      provider: "minimax",
      model: "MiniMax-M2.7",
      description: "MiniMax fast route.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "minimax",
      model: "MiniMax-M2.7",
      description: "MiniMax balanced route.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "minimax",
      model: "MiniMax-M3",
      description: "MiniMax strong route.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "minimax",
      model: "MiniMax-M3",
      description: "MiniMax highest route.",
      thinkingLevel: "high",
    },
  },
  minimax_coding_anthropic: {
    c0: {
      provider: "minimax_coding_anthropic",
      model: "MiniMax-M2.7",
      description: "MiniMax Coding fast route.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "minimax_coding_anthropic",
      model: "MiniMax-M2.7",
      description: "MiniMax Coding balanced route.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "minimax_coding_anthropic",
      model: "MiniMax-M3",
      description: "MiniMax Coding strong route.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "minimax_coding_anthropic",
      model: "MiniMax-M3",
      description: "MiniMax Coding highest route.",
      thinkingLevel: "high",
    },
  },
  minimax_coding_openai: {
    c0: {
      provider: "minimax_coding_openai",
      model: "MiniMax-M2.7",
      description: "MiniMax Coding fast route.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "minimax_coding_openai",
      model: "MiniMax-M2.7",
      description: "MiniMax Coding balanced route.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "minimax_coding_openai",
      model: "MiniMax-M3",
      description: "MiniMax Coding strong route.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "minimax_coding_openai",
      model: "MiniMax-M3",
      description: "MiniMax Coding highest route.",
      thinkingLevel: "high",
    },
  },
  minimax_global: {
    c0: {
      provider: "minimax_global",
      model: "MiniMax-M2.7",
      description: "MiniMax Global fast route.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "minimax_global",
      model: "MiniMax-M2.7",
      description: "MiniMax Global balanced route.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "minimax_global",
      model: "MiniMax-M3",
      description: "MiniMax Global strong route.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "minimax_global",
      model: "MiniMax-M3",
      description: "MiniMax Global highest route.",
      thinkingLevel: "high",
    },
  },
  minimax_cn: {
    c0: {
      provider: "minimax_cn",
      model: "MiniMax-M2.7",
      description: "MiniMax Mainland fast route.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "minimax_cn",
      model: "MiniMax-M2.7",
      description: "MiniMax Mainland balanced route.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "minimax_cn",
      model: "MiniMax-M3",
      description: "MiniMax Mainland strong route.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "minimax_cn",
      model: "MiniMax-M3",
      description: "MiniMax Mainland highest route.",
      thinkingLevel: "high",
    },
  },
  moonshot: {
    c0: {
      provider: "moonshot",
      model: "kimi-k2.6",
      description: "Moonshot fast route: Kimi K2.6 for simple and low-latency work.",
      thinkingLevel: "low",
    },
    c1: {
      provider: "moonshot",
      model: "kimi-k2.6",
      description: "Moonshot balanced route: Kimi K2.6 for normal agent work.",
      thinkingLevel: "medium",
    },
    c2: {
      provider: "moonshot",
      model: "kimi-k2.6",
      description: "Moonshot strong route: Kimi K2.6 for complex multi-step work.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "moonshot",
      model: "kimi-k2.7-code",
      description: "Moonshot highest route: Kimi K2.7 Code for the hardest planning, review and coding.",
      thinkingLevel: "high",
    },
  },
  openai: {
    c0: {
      provider: "openai",
      model: "gpt-5.4-nano",
      description: "OpenAI fast route: GPT-5.4 Nano for simple and low-latency work.",
      thinkingLevel: "none",
    },
    c1: {
      provider: "openai",
      model: "gpt-5.4-mini",
      description: "OpenAI balanced route: GPT-5.4 Mini for normal agent work.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "openai",
      model: "gpt-5.5",
      description: "OpenAI strong route: GPT-5.5 for complex multi-step work.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "openai",
      model: "gpt-5.5",
      description: "OpenAI highest route: GPT-5.5 for the hardest planning, review and coding.",
      thinkingLevel: "high",
    },
  },
  qwen_token_plan: {
    c0: {
      provider: "qwen_token_plan",
      model: "qwen3.6-flash",
      description: "Qwen Token Plan fast route: Qwen3.6 Flash for simple and low-latency work.",
      thinkingLevel: "low",
    },
    c1: {
      provider: "qwen_token_plan",
      model: "qwen3.7-plus",
      description: "Qwen Token Plan balanced route: Qwen3.7 Plus for normal agent work.",
      thinkingLevel: "medium",
    },
    c2: {
      provider: "qwen_token_plan",
      model: "qwen3.7-max",
      description: "Qwen Token Plan strong route: Qwen3.7 Max for complex multi-step work.",
      thinkingLevel: "high",
    },
    c3: {
      provider: "qwen_token_plan",
      model: "qwen3.8-max-preview",
      description: "Qwen Token Plan highest route: Qwen3.8 Max Preview for the hardest planning, review and coding.",
      thinkingLevel: "xhigh",
    },
    image_model: {
      provider: "qwen_token_plan",
      model: "qwen3.7-plus",
      description: "Qwen Token Plan image route: Qwen3.7 Plus for image attachments and screenshots.",
      thinkingLevel: "medium",
      imageOnly: true,
    },
  },
  volcengine: {
    c0: {
      provider: "volcengine",
      model: "doubao-seed-2-0-lite-260215",
      description: "Volcengine fast route: Doubao Seed 2.0 Lite for simple and low-latency work.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "volcengine",
      model: "doubao-seed-2-0-lite-260215",
      description: "Volcengine balanced route: Doubao Seed 2.0 Lite for normal agent work.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "volcengine",
      model: "doubao-seed-2-0-pro-260215",
      description: "Volcengine strong route: Doubao Seed 2.0 Pro for complex multi-step work.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "volcengine",
      model: "doubao-seed-2-0-pro-260215",
      description: "Volcengine highest route: Doubao Seed 2.0 Pro for the hardest planning, review and coding.",
      thinkingLevel: "high",
    },
  },
  volcengine_coding_plan: {
    c0: {
      provider: "volcengine_coding_plan",
      model: "doubao-seed-2.0-lite",
      description: "Volcengine Coding fast route: Doubao Seed 2.0 Lite for simple and low-latency work.",
      thinkingLevel: "off",
    },
    c1: {
      provider: "volcengine_coding_plan",
      model: "doubao-seed-2.0-pro",
      description: "Volcengine Coding balanced route: Doubao Seed 2.0 Pro for normal agent work.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "volcengine_coding_plan",
      model: "doubao-seed-2.0-code",
      description: "Volcengine Coding strong route: Doubao Seed 2.0 Code for complex multi-step work.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "volcengine_coding_plan",
      model: "doubao-seed-2.0-code",
      description: "Volcengine Coding highest route: Doubao Seed 2.0 Code for the hardest planning, review and coding.",
      thinkingLevel: "high",
    },
  },
  zhipu: {
    c0: {
      provider: "zhipu",
      model: "glm-5-turbo",
      description: "Zhipu fast route: GLM-5 Turbo for simple and low-latency work.",
    },
    c1: {
      provider: "zhipu",
      model: "glm-5",
      description: "Zhipu balanced route: GLM-5 for normal agent work.",
      thinkingLevel: "low",
    },
    c2: {
      provider: "zhipu",
      model: "glm-5.1",
      description: "Zhipu strong route: GLM-5.1 for complex multi-step work.",
      thinkingLevel: "medium",
    },
    c3: {
      provider: "zhipu",
      model: "glm-5.2",
      description: "Zhipu highest route: GLM-5.2 for the hardest planning, review and coding.",
      thinkingLevel: "high",
    },
  },
};
