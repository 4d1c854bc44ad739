import type { BrokerClock } from "../types";
import type { AccountTerms } from "./account";
import type { SymbolListOptions } from "./symbols";

/** What the user still has to do in a MetaTrader program. Default: nothing. */
export interface ToDo {
  /** The state of the account until the user starts the program or signs in to it. */
  waits?: "terminal_not_running" | "login_required" | undefined;
  /** True while the button "Algo Trading" is off, as in a new installation. The program then rejects all commands. */
  isTradingOff?: boolean;
}

/** A MetaTrader program with the account that is signed in to it. */
export interface Terminal extends ToDo {
  platform: "mt5" | "mt4";
  name: string;
  path: string;
  terms: AccountTerms;
  symbols: SymbolListOptions;
  clock: BrokerClock;
  /** True for MetaTrader 4, which reaches the bridge only through an Expert Advisor that the user must start. */
  needsExpertAdvisor?: boolean;
}

export const TERMINALS: readonly Terminal[] = [
  {
    platform: "mt5",
    name: "Nordwind Markets",
    path: "C:\\Program Files\\Nordwind Markets MT5\\terminal64.exe",
    terms: { currency: "USD", deposit: 10_000, leverage: 100, commission: 0, swap: -3.5 },
    symbols: {},
    clock: "newYorkClose",
  },
  {
    platform: "mt5",
    name: "Bergstein Invest",
    path: "C:\\Program Files\\Bergstein Invest MT5\\terminal64.exe",
    terms: { currency: "EUR", deposit: 25_000, leverage: 30, commission: 3, fee: 0.25, swap: -4.2 },
    symbols: { count: 9_000 },
    clock: 0,
  },
  {
    platform: "mt4",
    name: "Hafenkontor",
    path: "C:\\Program Files (x86)\\Hafenkontor MT4\\terminal.exe",
    terms: { mode: "mt4", currency: "EUR", deposit: 5_000, leverage: 200, commission: 0, swap: -3 },
    symbols: { suffix: ".m" },
    clock: 3,
    needsExpertAdvisor: true,
  },
  {
    platform: "mt5",
    name: "Tannwald Börsenhandel",
    path: "C:\\Program Files\\Tannwald MT5\\terminal64.exe",
    terms: { mode: "netting", currency: "USD", deposit: 20_000, leverage: 50, commission: 2, swap: -3.5 },
    symbols: {},
    clock: "newYorkClose",
  },
];

/** A MetaTrader program on another computer of the user. Its account can be reached only through the server. */
export const REMOTE: Terminal = {
  platform: "mt5",
  name: "Südlicht Trading",
  path: "",
  terms: { currency: "USD", deposit: 50_000, leverage: 100, commission: 0, swap: -3.5 },
  symbols: {},
  clock: 0,
};
