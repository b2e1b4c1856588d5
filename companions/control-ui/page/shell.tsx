import { Pulse, Trouble } from "./gateway-status.tsx";
import { GROUPS, type ViewProps, viewAt } from "./views.ts";

/** What stays around every view: the way to the others, and how the gateway is. */
export function Shell(props: ViewProps) {
  const { navigation, views } = props;
  const view = viewAt(navigation.path);
  const { Content, isWhole } = view;
  const title = view.title?.(props) ?? view.name;
  document.title = `${title} – Pellowmarsh`;
  return (
    <>
      <nav aria-label="Main">
        <p class="brand">
          <img src="/pellowmarsh-mark.png" alt="" />
          Pellowmarsh
        </p>
        {GROUPS.map((group) => (
          <div key={group}>
            {group && <h2>{group}</h2>}
            {views
              .filter((each) => each.group === group)
              .map(({ path, name }) => (
                <a key={path} href={path} aria-current={path === view.path ? "page" : undefined}>
                  {name}
                </a>
              ))}
          </div>
        ))}
        <Pulse {...props} />
      </nav>
      {/* Another view begins at its top, with nothing left of the one before. */}
      <main key={view.path} tabIndex={-1} class={isWhole ? "whole" : ""} aria-label={title}>
        <Trouble {...props} />
        {!isWhole && (
          <header>
            <h1>{title}</h1>
            <p>{view.about}</p>
          </header>
        )}
        <Content {...props} />
      </main>
    </>
  );
}
