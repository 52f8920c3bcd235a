import type { AiCommandDescriptor } from './commands/manifest'
import { isPersonWritingConflict } from './person-writing'

export type AiReadState = 'reading' | 'complete' | 'error'

/** The status bar item that shows an AI application reading. */
export interface AiReadIndicator {
  readonly id: 'ai-read'
  readonly label: string
  readonly tone: 'accent' | 'success' | 'danger'
}

const tones = { reading: 'accent', complete: 'success', error: 'danger' } as const

export function hasAiReadCommand(
  commands: unknown,
  descriptors: readonly Pick<AiCommandDescriptor, 'type' | 'effect'>[],
): boolean {
  const reads = new Set<unknown>(descriptors.filter(({ effect }) => effect === 'read').map(({ type }) => type))
  return (Array.isArray(commands) ? commands : [commands]).some((command: { type?: unknown } | null) =>
    reads.has(command?.type),
  )
}

export interface AiReadActivity {
  /** Runs a call and shows it when it reads. `onResult` may reveal what was read; its failures don't matter. */
  run<T>(isRead: boolean, work: () => T | Promise<T>, onResult?: (result: T) => unknown): Promise<T>
}

/** Shows reads that overlap as one, which fails when any of them does. */
export function createAiReadActivity(options: {
  readonly label: (state: AiReadState) => string
  readonly onChange: (indicator: AiReadIndicator) => void
}): AiReadActivity {
  let running = 0
  let failed = 0
  const show = (state: AiReadState) =>
    options.onChange({ id: 'ai-read', label: options.label(state), tone: tones[state] })
  return {
    async run(isRead, work, onResult) {
      if (!isRead) return work()
      if (running === 0) failed = 0
      running++
      show('reading')
      try {
        const result = await work()
        try {
          await onResult?.(result)
        } catch {
          // The read itself went well; only its place couldn't be shown.
        }
        return result
      } catch (error) {
        // Whoever writes isn't told of what waits for them.
        if (!isPersonWritingConflict(error)) failed++
        throw error
      } finally {
        running--
        if (running === 0) show(failed ? 'error' : 'complete')
      }
    },
  }
}

/** Where in the document an answer points; its fields are each family's. */
export interface AiResultLocator {
  readonly locator: object
  readonly highlights?: readonly unknown[]
}

const maxLocatorDepth = 12
const maxLocatorObjects = 4000

/** The place that a read answer speaks of. With several, the last command's. */
export function findAiResultLocator(answer: unknown): AiResultLocator | undefined {
  const visited = new Set<object>()
  let reached = 0
  const visit = (value: unknown, depth: number): AiResultLocator | undefined => {
    if (typeof value !== 'object' || value === null || depth > maxLocatorDepth) return undefined
    if (++reached > maxLocatorObjects || visited.has(value)) return undefined
    visited.add(value)
    const { locator, highlights } = value as Partial<AiResultLocator>
    if (typeof locator === 'object' && locator !== null) {
      return { locator, ...(Array.isArray(highlights) && { highlights }) }
    }
    for (const entry of Object.values(value).toReversed()) {
      const found = visit(entry, depth + 1)
      if (found) return found
    }
    return undefined
  }
  return visit(answer, 0)
}
