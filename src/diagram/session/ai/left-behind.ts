import type { AiCommandInput } from '@/core/ai'
import { type VsdxPage, withContents } from '../../model'

const MOVING: ReadonlySet<string> = new Set(['elements.move', 'elements.move-to-page', 'elements.duplicate'])

/** The elements that a command brings to another place. */
function moved(command: AiCommandInput): readonly string[] {
  const { type, elementId, elementIds, changes } = command as AiCommandInput & {
    readonly elementId?: string
    readonly elementIds?: readonly string[]
    readonly changes?: object
  }
  if (MOVING.has(type)) return elementIds ?? []
  return type === 'element.update' && elementId && changes && ('x' in changes || 'y' in changes) ? [elementId] : []
}

/**
 * What callers should know of lanes and containers that they move: people take along what stands there, commands only what
 * they name.
 */
export function notesOnLeftBehind(pages: readonly VsdxPage[], commands: readonly AiCommandInput[]): string[] {
  return pages.flatMap(({ id, elements }) => {
    const names = new Set(commands.flatMap((command) => (command.pageId === id ? moved(command) : [])))
    const chosen = elements.filter(
      (one) => names.has(one.id) || (one.clientId !== undefined && names.has(one.clientId)),
    )
    const left = withContents(elements, chosen).filter((one) => one.kind !== 'connector' && !chosen.includes(one))
    if (!left.length) return []
    const ids = left.map((one) => one.id).join(', ')
    return [`What stands on the moved elements stayed where it was: ${ids}. Name it, too, to take it along.`]
  })
}
