import { useEffect, useLayoutEffect, useState } from "preact/hooks";
import type { ViewProps } from "../views.ts";
import { Bars } from "../workbench/bars.tsx";
import { Downloads } from "../workbench/downloads.tsx";
import { focusField } from "../workbench/focus-field.ts";
import { newTab, PRIMARY, press } from "../workbench/keys.ts";
import { Menu, type MenuItem } from "../workbench/menu.tsx";
import { NotesPanel } from "../workbench/notes-panel.tsx";
import { ProblemPage } from "../workbench/problem-page.tsx";
import { Stage } from "../workbench/stage.tsx";
import { StartPage } from "../workbench/start-page.tsx";
import type { Tab } from "../workbench/tab.ts";
import { TabStrip } from "../workbench/tab-strip.tsx";
import { Toolbar } from "../workbench/toolbar.tsx";
import type { Workbench } from "../workbench/workbench.ts";
import "./workbench.css";

/** A browser for web pages and for what the agent makes. The pages themselves are shown by the desktop. */
export function WorkbenchView({ gateway, workbench }: ViewProps) {
  const [menu, setMenu] = useState<{ isOpen: boolean; tab?: Tab; picture?: string | null }>({
    isOpen: false,
  });
  const tab = workbench.shown;
  // When the menu closes, the picture stays where it is, and the page covers it again.
  const openMenu = async (isOpen: boolean) =>
    setMenu(isOpen ? { isOpen, tab, picture: await workbench.pictureOf(tab) } : { ...menu, isOpen });
  useLayoutEffect(() => {
    // The open menu has hidden the page, and the desktop's editor with it. The note goes on in this page's own field.
    if (!menu.isOpen && document.activeElement?.matches("body, .menu > button")) focusField("note");
  }, [menu.isOpen]);
  useEffect(() => {
    // A key that went to a page in a tab, or to a control that uses it, has been dealt with.
    const onKey = (event: KeyboardEvent) => {
      if (!event.defaultPrevented && press(workbench, event)) event.preventDefault();
    };
    document.addEventListener("keydown", onKey);
    return () => document.removeEventListener("keydown", onKey);
  }, [workbench]);
  const hasFailed = tab.problem !== null || tab.page.navigationError !== null;
  return (
    <div class="workbench">
      <TabStrip workbench={workbench} />
      <Toolbar workbench={workbench} tab={tab}>
        <Menu items={menuItems(workbench)} isOpen={menu.isOpen} open={openMenu} />
      </Toolbar>
      <Bars workbench={workbench} tab={tab} />
      <div class="page-and-notes">
        <Stage
          workbench={workbench}
          isCovered={menu.isOpen}
          picture={(menu.tab === tab && menu.picture) || null}
        >
          {tab.isEmpty ? (
            <StartPage workbench={workbench} tab={tab} gateway={gateway} />
          ) : (
            hasFailed && <ProblemPage workbench={workbench} tab={tab} />
          )}
        </Stage>
        <NotesPanel notes={workbench.notes} tab={tab} />
      </div>
      <Downloads workbench={workbench} />
    </div>
  );
}

function menuItems(workbench: Workbench): readonly MenuItem[] {
  const { shown, tabs } = workbench;
  const isPage = shown.surface === "there" && shown.content.kind === "web" && !shown.isEmpty;
  return [
    { label: "New tab", keys: `${PRIMARY}T`, run: () => newTab(workbench) },
    {
      label: "Reopen closed tab",
      keys: `${PRIMARY}Shift+T`,
      disabled: !workbench.hasClosed,
      run: () => workbench.reopenClosed(),
    },
    { label: "Close other tabs", disabled: tabs.length < 2, run: () => workbench.closeOthers(shown) },
    {
      label: "Find in page",
      keys: `${PRIMARY}F`,
      disabled: !isPage,
      run: () => workbench.beginSearch(shown),
    },
    {
      label: "Open in your own browser",
      disabled: !isPage,
      run: () => workbench.act(shown, "open-external", { url: shown.address }),
    },
  ];
}
