import { type ReactNode, useEffect, useRef } from "react";
import { Button, type ButtonProps } from "../ui";
import styles from "./OrderButton.module.css";

interface OrderButtonProps extends Pick<ButtonProps, "disabled" | "busy" | "title"> {
  variant: "buy" | "sell";
  /**
   * The first text on the button, for example "Buy". The texts `side`, `price` and `size` must show the order exactly
   * as it will be sent.
   */
  side: ReactNode;
  price: ReactNode;
  size: ReactNode;
  onOrder: () => void;
}

export function OrderButton({ variant, side, price, size, onOrder, ...state }: OrderButtonProps) {
  const isOff = Boolean(state.disabled || state.busy);
  // A disabled button loses the focus. After a key press, return the focus, so the user can go on with the keyboard.
  const pressed = useRef<HTMLButtonElement | null>(null);
  useEffect(() => {
    if (isOff || !pressed.current) return;
    if (document.activeElement === document.body) pressed.current.focus();
    pressed.current = null;
  }, [isOff]);
  // Don't return the focus if the user has gone elsewhere in the meantime. Otherwise, the next key press there could
  // send another order.
  useEffect(() => {
    const forget = () => {
      if (document.activeElement !== pressed.current) pressed.current = null;
    };
    window.addEventListener("focusin", forget);
    return () => window.removeEventListener("focusin", forget);
  }, []);
  return (
    <Button
      {...state}
      variant={variant}
      size="large"
      className={styles.order}
      onClick={({ detail, currentTarget }) => {
        pressed.current = detail === 0 ? currentTarget : null;
        onOrder();
      }}
    >
      <span className={styles.side}>{side}</span>
      <span className={styles.price}>{price}</span>
      <span className={styles.size}>{size}</span>
    </Button>
  );
}
