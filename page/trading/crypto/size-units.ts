import { createPersistedStore, repairEntries } from "../../state/storage/create-store";

/** "usd" is an amount of USD or USDT, "coin" a quantity of the base coin. */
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
  /** By connection id. */
  units: Readonly<Record<string, SizeUnit>>;
  setUnit(key: string, unit: SizeUnit): void;
  clearUnit(key: string): void;
}

/** In which unit the user types sizes on each connection, in whatever panel. */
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

/** The stored unit may be one that the platform doesn't take: the caller asks `allowedSizeUnits`. */
export const orderSizeUnitFor = (
  units: OrderSizeUnits["units"],
  key: string | null | undefined,
  platform: string,
): SizeUnit => (key && units[key]) || unitsOf(platform)[0];
