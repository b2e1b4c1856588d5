const KEY_VARIABLE = /^[a-z_][a-z0-9_]*_(key|token)$/i;

/** Whether the variable that an imported `config.toml` names can carry a key. Others, like PATH, mean something to programs. */
export function isKeyVariable(name: string): boolean {
  return KEY_VARIABLE.test(name);
}
