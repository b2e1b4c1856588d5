import type { ComponentChildren } from "preact";
import { useEffect, useLayoutEffect, useRef } from "preact/hooks";
import type { Workbench } from "./workbench.ts";

interface Props {
  readonly workbench: Workbench;
  /** What this page shows itself in the place of the tab's page. */
  readonly children?: ComponentChildren;
  /** Something of this page needs the place. */
  readonly isCovered: boolean;
  /** The tab's page as it was when it had to make room. */
  readonly picture: string | null;
}

/**
 * The place of the tab's page. The desktop shows that page over this one, so it has to know where: the place is measured whenever
 * it may have moved. Nothing of this page can be seen there. So when something needs the place, the tab's page is hidden, and a
 * picture of it stands in.
 */
export function Stage({ workbench, children, isCovered, picture }: Props) {
  const stage = useRef<HTMLDivElement>(null);
  const isFree = !children && !isCovered;
  const measure = useRef(() => {});
  measure.current = () => workbench.place(isFree && stage.current ? visiblePart(stage.current) : null);
  useLayoutEffect(() => measure.current());
  useEffect(() => {
    const again = () => measure.current();
    const observer = new ResizeObserver(again);
    if (stage.current) observer.observe(stage.current);
    window.addEventListener("resize", again);
    document.addEventListener("scroll", again, { capture: true, passive: true });
    return () => {
      observer.disconnect();
      window.removeEventListener("resize", again);
      document.removeEventListener("scroll", again, { capture: true });
      workbench.place(null);
    };
  }, [workbench]);
  return (
    <div class="stage" ref={stage}>
      {children || (picture && <img src={picture} alt="" decoding="sync" />)}
    </div>
  );
}

/** In the pixels of this page. */
function visiblePart(element: Element) {
  const { bottom, left, right, top } = element.getBoundingClientRect();
  const [x, y] = [Math.max(0, left), Math.max(0, top)];
  const width = Math.min(window.innerWidth, right) - x;
  const height = Math.min(window.innerHeight, bottom) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}
