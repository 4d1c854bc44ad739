import { Minus, Square, X } from "lucide-react";
import { type PointerEvent, type ReactNode, useEffect, useRef } from "react";
import { classes, FREE_WINDOW, IconButton } from "../../ui";
import styles from "./FloatingWindow.module.css";
import { type FloatPanel, shownRect } from "./float-layout";
import { type Area, clampRect, type Edges, FLOAT_TITLE_BAR_HEIGHT, type Rect, resizeRect } from "./window-rect";

const HANDLES: readonly Edges[] = ["e", "s", "w", "n", "nw", "ne", "sw", "se"];

interface Props {
  panel: FloatPanel;
  active: boolean;
  area: Area;
  onFocus(): void;
  onCommit(rect: Rect): void;
  onToggleMinimise(): void;
  onClose(): void;
  children: ReactNode;
}

/**
 * A window that the user can move and resize. During a drag, only the style of the element changes, once per frame.
 * `onCommit` is called at the end of the drag.
 */
export function FloatingWindow(props: Props) {
  const { panel, active, area, onFocus, onCommit, onToggleMinimise, onClose, children } = props;
  const frame = useRef<HTMLElement>(null);
  const endDrag = useRef<() => void>(() => {});
  useEffect(() => () => endDrag.current(), []);

  const drag = (event: PointerEvent, place: (dx: number, dy: number) => Rect) => {
    if (event.button !== 0) return;
    event.preventDefault();
    const grip = event.currentTarget;
    const [x, y] = [event.clientX, event.clientY];
    let rect: Rect | null = null;
    let painting = 0;
    const paint = () => {
      painting = 0;
      if (rect && frame.current) Object.assign(frame.current.style, boxStyle(rect, panel.minimized));
    };
    const move = (moved: globalThis.PointerEvent) => {
      rect = clampRect(place(moved.clientX - x, moved.clientY - y), area);
      painting ||= requestAnimationFrame(paint);
    };
    const end = new AbortController();
    const listen = { signal: end.signal };
    endDrag.current = () => {
      end.abort();
      cancelAnimationFrame(painting);
    };
    const release = () => {
      endDrag.current();
      paint();
      if (rect) onCommit(rect);
    };
    grip.setPointerCapture(event.pointerId);
    grip.addEventListener("pointermove", move as EventListener, listen);
    grip.addEventListener("pointerup", release, listen);
    grip.addEventListener("pointercancel", release, listen);
  };

  // The stored place can come from a larger screen and lie outside this one. So show the window at a corrected place,
  // and begin each drag there.
  const start = shownRect(panel, area);
  return (
    <section
      {...FREE_WINDOW}
      ref={frame}
      aria-label={panel.title}
      tabIndex={-1}
      className={classes(styles.window, active && styles.active)}
      style={{ ...boxStyle(start, panel.minimized), zIndex: panel.z }}
      onPointerDownCapture={onFocus}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: keyboard users can use the buttons. */}
      <header
        className={styles.titleBar}
        style={{ height: FLOAT_TITLE_BAR_HEIGHT }}
        onPointerDown={(event) => {
          if ((event.target as Element).closest("button")) return;
          drag(event, (dx, dy) => ({ ...start, x: start.x + dx, y: start.y + dy }));
        }}
        onDoubleClick={(event) => (event.target as Element).closest("button") || onToggleMinimise()}
      >
        <span className={styles.title}>{panel.title}</span>
        <IconButton
          label={panel.minimized ? "Wiederherstellen" : "Minimieren"}
          size="small"
          icon={panel.minimized ? <Square size={11} /> : <Minus size={12} />}
          onClick={onToggleMinimise}
        />
        <IconButton label="Schließen" size="small" icon={<X size={12} />} onClick={onClose} />
      </header>
      {!panel.minimized && <div className={styles.content}>{children}</div>}
      {!panel.minimized &&
        HANDLES.map((edges) => (
          <div
            key={edges}
            className={classes(styles.handle, styles[edges])}
            onPointerDown={(event) => drag(event, (dx, dy) => resizeRect(start, edges, dx, dy))}
          />
        ))}
    </section>
  );
}

function boxStyle({ x, y, width, height }: Rect, minimized = false) {
  return {
    transform: `translate(${x}px, ${y}px)`,
    width: `${width}px`,
    height: `${minimized ? FLOAT_TITLE_BAR_HEIGHT : height}px`,
  };
}
