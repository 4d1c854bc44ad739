import type { ReactNode } from "react";
import { IconButton } from "../ui";

/** The icons of the chart toolbar, named by their actions. */
export {
  ArrowDown as ArrowDownIcon,
  ArrowUp as ArrowUpIcon,
  ChartCandlestick as ChartKindIcon,
  ChartSpline as IndicatorIcon,
  Check as CheckIcon,
  ChevronDown as ChevronDownIcon,
  Clock as ClockIcon,
  LayoutPanelLeft as DockModeIcon,
  ListX as CloseAllIcon,
  Lock as LockClosedIcon,
  LockOpen as LockOpenIcon,
  Magnet as MagnetIcon,
  Minus as HorizontalLineIcon,
  MoveRight as RayIcon,
  MoveUpRight as ArrowToolIcon,
  PencilLine as KeepDrawingIcon,
  PictureInPicture2 as FloatModeIcon,
  RectangleHorizontal as RectangleIcon,
  Rows4 as FibonacciIcon,
  SeparatorVertical as VerticalLineIcon,
  Slash as TrendlineIcon,
  SquarePlus as NewChartIcon,
  Star as SymbolsIcon,
  X as CrossIcon,
} from "lucide-react";

interface ToolbarIconButtonProps {
  title: string;
  active?: boolean;
  onClick: () => void;
  children: ReactNode;
}

export function ToolbarIconButton({ title, active = false, onClick, children }: ToolbarIconButtonProps) {
  return <IconButton label={title} icon={children} pressed={active} onClick={onClick} />;
}
