import { isRecord } from "../../../src/page-api/is-record";
import { type ApiError, apiClient, idempotent } from "./api-client";
import { Confirmed } from "./confirmed";
import { changeListed, query, TRADE, unlessRefused, withChanges, write } from "./crypto-routes";
import type { PositionTpslPlan, TpslCancelRequest, TpslModifyRequest, TpslPlaceRequest } from "./crypto-types";

const PLANS = `${TRADE}/position-tpsl`;

/** Reads and changes the take-profits and stop-losses that an exchange stores for positions. */
export const positionTpslApi = {
  list: (symbol?: string, exchange?: string) =>
    withChanges(
      exchange,
      "plans",
      apiClient.get<{ ok: boolean; plans: PositionTpslPlan[] }>(`${PLANS}${query({ symbol, exchange })}`),
    ),
  place: (request: TpslPlaceRequest, key: string) =>
    write(request.exchange, ["orders"], () =>
      confirmed(apiClient.post(PLANS, { ...request, leverage_acknowledged: true }, idempotent(key))),
    ),
  modify: (request: TpslModifyRequest) => {
    const { exchange, orderId, triggerPrice, size } = request;
    return write(exchange, ["orders"], () =>
      changeListed(exchange, orderId, { triggerPrice, ...(size && { size }) }, () =>
        apiClient.patch(PLANS, { ...request, leverage_acknowledged: true }),
      ),
    );
  },
  cancel: ({ orderId, symbol, planType, exchange }: TpslCancelRequest) =>
    write(exchange, ["orders"], () =>
      changeListed(exchange, orderId, null, () =>
        apiClient.del(`${PLANS}${query({ orderId, symbol, planType, exchange })}`),
      ),
    ),
};

const switches = new Confirmed<{ aktiv: boolean }>();

/**
 * Reads and sets the user's switch for a trading pair. If `aktiv` is true, the server increases the sizes of the
 * take-profits and stop-losses when the position grows. The switch applies to all exchanges.
 */
export const tpslSchalterApi = {
  get: (symbol: string) =>
    switches.addTo(
      apiClient.get<{ aktiv: boolean }>(`/api/crypto/tpsl-schalter${query({ symbol })}`),
      (answer, late) => late.get(symbol) ?? answer,
    ),
  set: async (symbol: string, aktiv: boolean) => {
    const request = apiClient.post<{ aktiv: boolean }>("/api/crypto/tpsl-schalter", { symbol, aktiv });
    const answer = await unlessRefused(request);
    switches.note(symbol, answer);
    return answer;
  },
};

/** Rejects unless the server confirms the stop. An unreadable answer has its own error, because the stop may exist. */
async function confirmed(answer: Promise<unknown>): Promise<{ ok: true }> {
  const body = await answer;
  if (!isRecord(body)) throw { status: 200, message: "unreadable answer" } satisfies ApiError;
  if (body.ok === true) return { ok: true };
  throw { status: 200, message: "replay_failed", data: { ok: false, error: "replay_failed" } } satisfies ApiError;
}
