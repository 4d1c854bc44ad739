import { createPersistedStore, repairEntries } from "../../state/storage/create-store";

/** "usd" means an amount of USD or USDT, and "coin" means a number of coins. */
export type SizeUnit = "usd" | "coin" | "lots" | "contracts";

const SIZE_UNITS: readonly unknown[] = ["usd", "coin", "lots", "contracts"] satisfies SizeUnit[];

type BrokerKind = "crypto" | "futures" | "metatrader";

const KINDS: Readonly<Record<string, BrokerKind>> = {
  crypto: "crypto",
  rithmic: "futures",
  tradovate: "futures",
  cme: "futures",
};
const UNITS = {
  crypto: ["usd", "coin"],
  futures: ["contracts"],
  metatrader: ["lots"],
} as const satisfies Record<BrokerKind, readonly SizeUnit[]>;

const unitsOf = (platform: string) => UNITS[KINDS[platform.toLowerCase()] ?? "metatrader"];

export const allowedSizeUnits = (platform: string): readonly SizeUnit[] => unitsOf(platform);

interface OrderSizeUnits {
  /** The chosen unit of each connection, by connection id. */
  units: Readonly<Record<string, SizeUnit>>;
  setUnit(key: string, unit: SizeUnit): void;
  clearUnit(key: string): void;
}

/** The units in which the user types order sizes. Each connection has one unit, which is the same in all panels. */
export const OrderSizeUnitStore = createPersistedStore<OrderSizeUnits>(
  {
    key: "brantel-order-size-units-v1",
    merge: (stored, initial) => ({
      ...initial,
      units: repairEntries(stored, "units", (unit) => (SIZE_UNITS.includes(unit) ? (unit as SizeUnit) : undefined)),
    }),
  },
  (set) => ({
    units: {},
    setUnit: (key, unit) =>
      set((state) => (key && state.units[key] !== unit ? { units: { ...state.units, [key]: unit } } : state)),
    clearUnit: (key) =>
      set((state) => {
        const { [key]: former, ...units } = state.units;
        return former ? { units } : state;
      }),
  }),
);

export const useOrderSizeUnits = () => OrderSizeUnitStore((state) => state.units);

/**
 * Returns the stored unit, or the platform's default. Check the result with `allowedSizeUnits`, because the platform
 * may not support the stored unit.
 */
export const orderSizeUnitFor = (
  units: OrderSizeUnits["units"],
  key: string | null | undefined,
  platform: string,
): SizeUnit => (key && units[key]) || unitsOf(platform)[0];
