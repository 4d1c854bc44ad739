import { useEffect, useRef, useState } from "react";
import { useConnections } from "../../state/accounts/broker-store";
import { exchangeAccounts } from "../../trading/crypto/exchange-accounts";
import { type CryptoAccount, followCryptoAccount } from "./follow-crypto-account";

type CryptoAccounts = ReadonlyMap<string, CryptoAccount>;

/** Returns the figures of all linked exchange accounts. Accounts without new data keep their last figures. */
export function useCryptoAccountSummaries(): readonly CryptoAccount[] {
  const linked = exchangeAccounts(useConnections(), {}).shown.map(({ id }) => id);
  const ids = JSON.stringify([...linked].sort());
  const [accounts, setAccounts] = useState<CryptoAccounts>(new Map());
  // Don't restart the other subscriptions when an account is added or removed, because that would lose their figures.
  const followed = useRef(new Map<string, () => void>());
  useEffect(() => {
    const wanted = new Set(JSON.parse(ids) as string[]);
    const tell = (id: string, account: CryptoAccount | null) =>
      setAccounts((known) => {
        const next = new Map(known);
        if (account) next.set(id, account);
        else next.delete(id);
        return next;
      });
    for (const [id, end] of followed.current) {
      if (wanted.has(id)) continue;
      end();
      followed.current.delete(id);
      tell(id, null);
    }
    for (const id of wanted)
      if (!followed.current.has(id))
        followed.current.set(
          id,
          followCryptoAccount(id, (account) => tell(id, account)),
        );
  }, [ids]);
  useEffect(() => {
    const { current } = followed;
    return () => {
      for (const end of current.values()) end();
      current.clear();
    };
  }, []);
  return linked.flatMap((id) => accounts.get(id) ?? []);
}
