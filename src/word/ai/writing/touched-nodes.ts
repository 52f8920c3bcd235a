import type { AiCommandInput } from '@/core/ai'
import { commandRow, type DocxCommand, type TextRange } from '@/word/model'
import { mapIdFields } from '../handles/id-fields'

/** Commands that mean something else when the document says something else. */
const READERS: ReadonlySet<string> = new Set([
  'paragraph.setText',
  'section.text.set',
  'range.deleteBetween',
  'table.fill',
  'caption.insert',
  'section.format',
  'style.set',
  'headerFooter.text.replace',
])

/** Readers of more than what they name. */
const READS_MORE: ReadonlySet<string> = new Set(['text.delete', 'range.deleteBetween', 'table.fill'])

function isReader(command: AiCommandInput): boolean {
  if (command.type === 'comment.add') return command['range'] === undefined || command['suggestion'] !== undefined
  if (command.type === 'paragraph.format') return Boolean((command['format'] as { listType?: unknown }).listType)
  if (command.type !== 'text.delete') return READERS.has(command.type)
  const { anchor, focus } = command['range'] as TextRange
  return anchor.blockId !== focus.blockId
}

function idsOf(command: object): ReadonlySet<string> {
  const ids = new Set<string>()
  mapIdFields(command, (id) => {
    ids.add(id)
    return id
  })
  return ids
}

/** What the commands of a call have changed since the document was last looked at. */
export class TouchedNodes {
  private readonly ids = new Set<string>()
  private isEverywhere = false

  add(commands: readonly DocxCommand[]): void {
    for (const command of commands) {
      const { reach } = commandRow(command)
      if (reach === 'nothing') continue
      this.isEverywhere ||= reach === 'far'
      for (const id of idsOf(command)) this.ids.add(id)
    }
  }

  /** Whether a command has to know of these changes. */
  concern(command: AiCommandInput): boolean {
    const isUntouched = this.ids.size === 0 && !this.isEverywhere
    if (isUntouched || !isReader(command)) return false
    const { within, find } = command as { readonly within?: unknown; readonly find?: { readonly within?: unknown } }
    if (this.isEverywhere || READS_MORE.has(command.type) || within || find?.within) return true
    return [...idsOf(command)].some((id) => this.ids.has(id))
  }

  clear(): void {
    this.ids.clear()
    this.isEverywhere = false
  }
}
