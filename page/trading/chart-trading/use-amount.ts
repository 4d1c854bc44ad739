import { useState } from "react";
import { readText, writeText } from "../../state/storage/local-storage";
import { accountOf } from "../crypto/sending/exchange-commands";
import { OrderSizeUnitStore, orderSizeUnitFor, useOrderSizeUnits } from "../crypto/size-units";
import { type AmountUnit, chartOrderAmountKey } from "./amount";

export interface TypedAmount {
  unit: AmountUnit;
  setUnit(unit: AmountUnit): void;
  text: string;
  setText(text: string): void;
}

/**
 * Returns the typed amount for orders from charts. Each exchange, symbol and unit has its own amount. The trade panels
 * use the same unit.
 */
export function useAmount(exchange: string, symbol: string): TypedAmount {
  const connection = accountOf(exchange);
  const unit = orderSizeUnitFor(useOrderSizeUnits(), connection, "crypto") === "coin" ? "coin" : "usd";
  const key = chartOrderAmountKey(exchange, symbol, unit);
  const [typed, setTyped] = useState({ key, text: readText(key) ?? "" });
  const text = typed.key === key ? typed.text : (readText(key) ?? "");
  return {
    unit,
    setUnit: (next) => OrderSizeUnitStore.getState().setUnit(connection, next),
    text,
    setText: (next) => {
      writeText(key, next);
      setTyped({ key, text: next });
    },
  };
}
