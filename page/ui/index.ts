import "./tokens.css";
import "./tooltip-layer";

export { Button, type ButtonProps, IconButton } from "./Button";
export { Checkbox, RadioGroup, Segmented } from "./Choice";
export { ColorField } from "./ColorField";
export { CopyButton } from "./CopyButton";
export { Cut, CutName } from "./Cut";
export { classes } from "./classes";
export { ConfirmDialog, Dialog, MovableDialog } from "./Dialog";
export { plainNumber } from "./decimal";
export { keepDialogPlaces } from "./dialog-position";
export { OPEN_DIALOGS } from "./dialogs";
export { Field } from "./Field";
export { FittingTable } from "./FittingTable";
export {
  fittingColumns,
  isCompactIn,
  profitWidth,
  type Room,
  symbolWidth,
  textSizeIn,
  useButtonsWidth,
  useRoom,
} from "./fitting-columns";
export {
  formatAge,
  formatChange,
  formatLots,
  formatMoney,
  formatPercent,
  formatPrice,
  formatProfit,
  formatShort,
  formatSize,
  formatUsdShort,
} from "./format";
export { ASKS, MONEY } from "./free-place";
export { gainClass } from "./gain";
export { Marked } from "./Marked";
export { Menu, type MenuEntries, type MenuEntry, type MenuItem, PointMenu } from "./Menu";
export { NumberFaultText, NumberField, SELECTS_NUMBER } from "./NumberField";
export {
  Disclosure,
  FormRow,
  Panel,
  PanelBody,
  PanelHeader,
  PanelToolbar,
  Section,
  ToolbarSeparator,
  ToolbarSpace,
} from "./Panel";
export { Popover } from "./Popover";
export {
  FREE_WINDOW,
  lookAtPlaces,
  usePlace,
  usePlaceInSight,
  usePlaceShown,
  watchPlace,
} from "./places";
export { guardPresses } from "./press-guard";
export { RangeField } from "./RangeField";
export { type Option, Select } from "./Select";
export { Spinner } from "./Spinner";
export {
  Badge,
  Dot,
  EmptyState,
  ErrorState,
  LoadingState,
  Notice,
  Progress,
  type Tone,
} from "./Status";
export { Covered, SteadyLine } from "./Steady";
export { Table } from "./Table";
export { Tabs } from "./Tabs";
export { SearchField, SecretField, TextArea, TextField } from "./TextField";
export { Toaster } from "./Toaster";
export { ToastsOf } from "./ToastsOf";
export { type Column, type Sort, sortRows } from "./table-columns";
export { isTextEntry } from "./text-entry";
export { type ToastOptions, toast } from "./toast";
export { type NumberFault, type NumberRules, numberText, readTyped, type Typed, typedText } from "./typed";
export { useLoaded } from "./use-loaded";
export { isWindowSeen, setWindowSeen, useWindowSeen } from "./window-sight";
