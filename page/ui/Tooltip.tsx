import { Slot } from "radix-ui";
import type { ReactElement } from "react";
import "./tooltip-layer";

export interface TooltipProps {
  text: string | undefined;
  children: ReactElement;
}

/** A short text shown over the element on hover and keyboard focus; the attribute `data-tooltip` alone does the same. */
export const Tooltip = ({ text, children }: TooltipProps) => <Slot.Root data-tooltip={text}>{children}</Slot.Root>;
