import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { cryptoConnectionsApi } from "../../state/server/crypto-routes";
import { t } from "../../texts";
import { CryptoKeyForm } from "./CryptoKeyForm";
import { FEATURED_EXCHANGES, INITIAL_CLOUD_STATE } from "./exchanges";

afterEach(cleanup);

test("a field for the passphrase appears once the server says that the exchange needs one", async () => {
  const connect = vi.spyOn(cryptoConnectionsApi, "connect");
  connect.mockRejectedValueOnce({ status: 400, message: "", data: { error: "passphrase_required" } });
  connect.mockResolvedValueOnce({ nurLesen: false });
  const [bitget] = FEATURED_EXCHANGES;
  // The list of exchanges couldn't be loaded, so it isn't known that this exchange needs a passphrase.
  const cloud = { ...INITIAL_CLOUD_STATE, loaded: true };
  if (bitget)
    render(<CryptoKeyForm target={bitget} cloud={cloud} onClose={() => {}} onBack={() => {}} onChanged={() => {}} />);
  const fill = (name: string, value: string) =>
    fireEvent.change(screen.getByLabelText(t(`connectDialog.${name}`)), { target: { value } });
  const submit = () => fireEvent.click(screen.getByRole("button", { name: t("connectDialog.cryptoSubmit") }));

  expect(screen.queryByLabelText(t("connectDialog.cryptoPassphrase"))).toBeNull();
  fill("cryptoApiKey", " key ");
  fill("cryptoApiSecret", "secret");
  submit();
  await vi.waitFor(() => screen.getByText(t("connectDialog.errorValidation")));
  fill("cryptoPassphrase", "word");
  submit();
  await vi.waitFor(() => expect(connect).toHaveBeenCalledTimes(2));
  expect(connect.mock.lastCall?.[0]).toEqual({
    exchange: "bitget",
    apiKey: "key",
    apiSecret: "secret",
    passphrase: "word",
  });
});

test("an exchange stays linked although an older list without it arrives late", async () => {
  let answer = (_: { nurLesen: boolean }) => {};
  vi.spyOn(cryptoConnectionsApi, "connect").mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const [, , binance] = FEATURED_EXCHANGES;
  if (!binance) return;
  const view = (cloud: typeof INITIAL_CLOUD_STATE) => (
    <CryptoKeyForm target={binance} cloud={cloud} onClose={() => {}} onBack={() => {}} onChanged={() => {}} />
  );
  const { rerender } = render(view(INITIAL_CLOUD_STATE));
  for (const name of ["cryptoApiKey", "cryptoApiSecret"])
    fireEvent.change(screen.getByLabelText(t(`connectDialog.${name}`)), { target: { value: "typed" } });
  fireEvent.click(screen.getByRole("button", { name: t("connectDialog.cryptoSubmit") }));
  rerender(view({ ...INITIAL_CLOUD_STATE, loaded: true, connectedExchanges: new Set() }));
  answer({ nurLesen: false });
  await vi.waitFor(() =>
    screen.getByText(t("connectDialog.cryptoConnectedTitle", { name: binance.name }), { exact: false }),
  );
});
