import type { CryptoForm } from "./crypto-form";
import type { CryptoSource } from "./order-desk";

export interface FormProps {
  source: CryptoSource;
  onChange: (patch: Partial<CryptoForm>) => void;
}
