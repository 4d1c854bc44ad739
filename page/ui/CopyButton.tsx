import { useEffect, useState } from "react";
import { Button, type ButtonProps } from "./Button";

const SAID_MS = 2000;

interface CopyButtonProps extends Omit<ButtonProps, "onClick"> {
  text: () => string;
  /** The button's label for a short time after the text was copied. */
  copied: string;
}

export function CopyButton({ text, copied, children, ...button }: CopyButtonProps) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), SAID_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = () =>
    navigator.clipboard.writeText(text()).then(
      () => setCopied(true),
      () => {},
    );
  return (
    <Button {...button} onClick={copy}>
      {isCopied ? copied : children}
    </Button>
  );
}
