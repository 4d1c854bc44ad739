import "./tokens.css";
import "./tooltip-layer";

export { Button, type ButtonProps, IconButton, type IconButtonProps } from "./Button";
export {
  Checkbox,
  type CheckboxProps,
  RadioGroup,
  type RadioGroupProps,
  Segmented,
  type SegmentedProps,
  Switch,
  type SwitchProps,
} from "./Choice";
export { ColorField, type ColorFieldProps, hexColorOr } from "./ColorField";
export { Cut } from "./Cut";
export { classes } from "./classes";
export {
  ConfirmDialog,
  type ConfirmDialogProps,
  Dialog,
  type DialogProps,
  MovableDialog,
  type MovableDialogProps,
} from "./Dialog";
export { plainDecimal, plainNumber } from "./decimal";
export { DIALOG_POSITIONS_KEY } from "./dialog-position";
export { Field, type FieldProps } from "./Field";
export { FittingTable, type FittingTableProps } from "./FittingTable";
export { fittingColumns, isCompactIn, type Room, textSizeIn, useRoom } from "./fitting-columns";
export {
  formatAge,
  formatClockTime,
  formatGrouped,
  formatLots,
  formatMoney,
  formatPercent,
  formatPrice,
  formatProfit,
  formatUsdShort,
} from "./format";
export { Marked } from "./Marked";
export {
  ContextMenu,
  type ContextMenuProps,
  Menu,
  type MenuEntries,
  type MenuEntry,
  type MenuItem,
  type MenuProps,
  PointMenu,
  type PointMenuProps,
} from "./Menu";
export { NumberField, type NumberFieldProps } from "./NumberField";
export {
  Disclosure,
  FormRow,
  type FormRowProps,
  Panel,
  PanelBody,
  PanelHeader,
  type PanelHeaderProps,
  PanelToolbar,
  Section,
  type SectionProps,
  ToolbarSeparator,
  ToolbarSpace,
} from "./Panel";
export { Popover, type PopoverProps } from "./Popover";
export {
  FREE_WINDOW,
  isPlaceShown,
  lookAtPlaces,
  usePlace,
  usePlaceInSight,
  usePlaceShown,
  watchPlace,
} from "./places";
export { RangeField, type RangeFieldProps } from "./RangeField";
export { type Option, Select, type SelectProps } from "./Select";
export { Spinner, type SpinnerProps } from "./Spinner";
export {
  Badge,
  type BadgeProps,
  Dot,
  EmptyState,
  type EmptyStateProps,
  ErrorState,
  type ErrorStateProps,
  LoadingState,
  Notice,
  type NoticeProps,
  Progress,
  type ProgressProps,
  type Tone,
} from "./Status";
export { Table, type TableProps } from "./Table";
export { type Tab, Tabs, type TabsProps } from "./Tabs";
export {
  SecretField,
  type SecretFieldProps,
  TextArea,
  type TextAreaProps,
  TextField,
  type TextFieldProps,
} from "./TextField";
export { Toaster } from "./Toaster";
export { ToastsOf } from "./ToastsOf";
export { Tooltip, type TooltipProps } from "./Tooltip";
export { type Column, type Sort, sortRows } from "./table-columns";
export { type ToastAction, type ToastOptions, toast } from "./toast";
export { useLoaded } from "./use-loaded";
