/** Saves some time after the last change; a failed save is tried again three times, each time later. */
export interface AutoSave {
  scheduleAutoSave(): void
  resetAutoSaveAttempts(): void
  /** For good. */
  retireAutoSave(): void
}

export interface AutoSavePorts {
  readonly isDirty: () => boolean
  /** Milliseconds. */
  readonly delay: () => number
  readonly save: () => Promise<unknown>
}

const MOST_ATTEMPTS = 3
const LEAST_DELAY = 100
const FIRST_RETRY = 400

export function useDocxAutoSave(ports: AutoSavePorts): AutoSave {
  let timer: ReturnType<typeof setTimeout> | undefined
  let failures = 0
  let isSaving = false
  let isChangeWaiting = false
  let isRetired = false

  function scheduleAutoSave() {
    if (isRetired || !ports.isDirty()) return
    isChangeWaiting = true
    // While a save runs, the change is only noted; save() schedules it once it has ended.
    if (!isSaving) saveAfter(Math.max(LEAST_DELAY, ports.delay()))
  }

  function saveAfter(delay: number) {
    clearTimeout(timer)
    timer = setTimeout(() => void save(), delay)
  }

  async function save() {
    if (isRetired || !ports.isDirty()) return
    // Cleared before the save starts, so that finding it set afterwards means a change came in
    // meanwhile.
    isChangeWaiting = false
    isSaving = true
    let hasFailed = false
    try {
      await ports.save()
    } catch {
      // The save has reported it.
      hasFailed = true
      failures++
    }
    isSaving = false
    if (isRetired || !ports.isDirty()) return
    // Such a change gets the usual delay in place of a retry. Otherwise failures 1, 2 and 3 wait
    // 400, 800 and 1600 ms, and a fourth schedules nothing.
    if (isChangeWaiting) scheduleAutoSave()
    else if (hasFailed && failures <= MOST_ATTEMPTS) saveAfter(FIRST_RETRY * 2 ** (failures - 1))
  }

  return {
    scheduleAutoSave,
    // A save that succeeds leaves the count as it is; only this call sets it back.
    resetAutoSaveAttempts: () => (failures = 0),
    retireAutoSave() {
      isRetired = true
      clearTimeout(timer)
    },
  }
}
