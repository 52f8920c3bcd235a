const [FIRST_PAUSE, LONGEST_PAUSE] = [250, 4000]

/**
 * Makes a call again when it fails, after longer and longer pauses: only for calls that may arrive twice. Throws the last
 * failure when `goesOn` says no.
 */
export async function persisting<Answer>(
  call: () => Promise<Answer>,
  goesOn: (failures: number, error: unknown) => boolean,
): Promise<Answer> {
  for (let failures = 1; ; failures++) {
    try {
      return await call()
    } catch (error) {
      if (!goesOn(failures, error)) throw error
      await new Promise((resolve) => setTimeout(resolve, Math.min(FIRST_PAUSE * 2 ** (failures - 1), LONGEST_PAUSE)))
      if (!goesOn(failures, error)) throw error
    }
  }
}
