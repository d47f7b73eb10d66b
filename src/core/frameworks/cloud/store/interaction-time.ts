const UUID_V1 = /^([\da-f]{8})-([\da-f]{4})-1([\da-f]{3})-[89ab][\da-f]{3}-[\da-f]{12}$/i;
/** The 100-nanosecond intervals between 1582-10-15 and the epoch. */
const UUID_EPOCH_OFFSET = 122_192_928_000_000_000n;
const EARLIEST_MS = Date.UTC(2000, 0);
const LATEST_MS = Date.UTC(2100, 0);

/** Returns the time that a sync interaction id carries, if it does. */
export function parseInteractionTs(syncInteractionId: string | undefined): number | null {
  const id = syncInteractionId?.trim() ?? '';
  return Number(/^00(\d{13})_/.exec(id)?.[1]) || parseUuidV1Ms(id);
}

function parseUuidV1Ms(id: string): number | null {
  const [, low, middle, high] = UUID_V1.exec(id) ?? [];
  if (!low) return null;
  const ms = Number((BigInt(`0x${high}${middle}${low}`) - UUID_EPOCH_OFFSET) / 10_000n);
  return ms >= EARLIEST_MS && ms <= LATEST_MS ? ms : null;
}
