const CHECK_MS = 60_000;

/**
 * Follows a change of the system's time zone, as after a flight. Node reads it at the start, and again whenever TZ has
 * changed. Returns a function that stops this.
 */
export function followTimeZone(): () => void {
  if (process.env.TZ) return () => undefined;
  const timer = setInterval(() => {
    process.env.TZ = 'UTC';
    delete process.env.TZ;
  }, CHECK_MS).unref();
  return () => clearInterval(timer);
}
