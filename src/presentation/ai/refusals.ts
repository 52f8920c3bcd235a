/*
 * Turns down commands, with messages that name a way on. refuseFields looks at one command by
 * itself, while refuseCoveredCells and refuseVainCommands hold a whole call against a deck that
 * doesn't show yet what earlier commands of the call will do. These three throw at the first
 * offence, with the command's index and a path to the field, and return nothing when there is
 * none; refuseAsked gives its error back instead. REFUSAL_TEXTS holds wording for the general
 * cases.
 */
import { type AiCommandInput, type AiCommandServiceTexts, aiError } from '@/core/ai'
import type { PptxDocument, PptxTable } from '../model'

const OF_HOSTS = ['actorId', 'timestamp', 'authorId', 'authorName', 'initials', 'date', 'sourceElement'] as const

/** Who did something and when is for the host to say. */
export type HostField = (typeof OF_HOSTS)[number]
export const HOST_FIELDS: ReadonlySet<string> = new Set(OF_HOSTS)
/**
 * Inside the patch of a comment these two are refused as well. As fields of a command they pass,
 * so index stays usable for commands such as createSlide.
 */
const COMMENT_FIELDS: ReadonlySet<string> = new Set([...HOST_FIELDS, 'index', 'extensionId'])

export const READ_ONLY_NOTICE = 'Write commands are unavailable because this editor session is read-only.'

/** What callers of the manifest can name, and what it is. */
const ASKED = [
  ['types', 'command'],
  ['groups', 'group'],
] as const

const WITHOUT_SAVING =
  'document.save is not enabled for this session: the host did not provide a persistence implementation. Ask the user to save in the host editor.'

export const REFUSAL_TEXTS: Partial<AiCommandServiceTexts> = {
  readOnly: READ_ONLY_NOTICE,
  unavailable: 'This Host did not configure the capability required by the group.',
  refusedMissing: (type) => `${type} is not available in this session.`,
  unknown: (type) => `Unsupported PPTX editor command type: ${type}.`,
  untyped: (commandIndex) => `PPTX editor command at index ${commandIndex} has an unknown or missing type`,
  notSaving: WITHOUT_SAVING,
  transferRevision: {
    capture: { document: 'the deck', advice: 'Re-read the selection before capturing it.' },
    insert: { document: 'the deck', advice: 'Re-read before inserting transferred content.' },
  },
}

/** What a caller of the manifest is told who asks for commands that aren't there, or not in this session. */
export function refuseAsked(types: readonly string[], code?: string): Error {
  const names = types.join(', ')
  // No code means that the types are unknown. With one, they are known but not to be had in this
  // session, and the code goes into the error unchanged.
  if (code === undefined) {
    return aiError(
      'InvalidArgument',
      `Unknown PPTX manifest command types: ${names}. Query manifest.get with groups to discover valid command types before requesting exact definitions.`,
    )
  }
  return code === 'ReadOnly'
    ? aiError(code, `${READ_ONLY_NOTICE} Requested write commands: ${names}`)
    : aiError(
        code,
        `The requested commands are unavailable because this Host did not configure their required capability. Requested commands: ${names}`,
      )
}

/** Refuses what only the host may say, and bytes of pictures: they would fill the messages between applications. */
export function refuseFields(command: AiCommandInput, commandIndex: number): void {
  const place = `PPTX editor command at index ${commandIndex}`
  const refuse = (message: string, field: string, code = 'InvalidArgument') =>
    aiError(code, message, { commandIndex, path: `commands[${commandIndex}].${field}` })
  const own = Object.keys(command).find((name) => HOST_FIELDS.has(name))
  if (own !== undefined) {
    const reason = 'attribution and provenance are supplied by the host, not by the caller'
    throw refuse(`${place} may not set ${own}: ${reason}`, own)
  }
  const { type, items, operation, patch } = command as AiCommandInput & Readonly<Record<string, unknown>>
  // The patch is searched apart, since the look at the top level doesn't reach into it. A missing
  // one counts as empty and passes.
  const said = type === 'updateSlideComment' && Object.keys(patch ?? {}).find((name) => COMMENT_FIELDS.has(name))
  if (said) {
    const reason = 'comment attribution and provenance are supplied by the host, not by the caller'
    throw refuse(`${place} may not set patch.${said}: ${reason}`, `patch.${said}`)
  }
  // A null item passes, while an item whose picture is null counts as having one: just undefined
  // means none.
  const hasPicture = (item: unknown) => (item as { readonly picture?: unknown } | null)?.picture !== undefined
  if (type === 'addSmartArt' && Array.isArray(items) && items.some(hasPicture)) {
    const advice = 'insert the SmartArt text first and move media through content.transfer or a Host path'
    throw refuse(`${place} may not carry SmartArt picture bytes; ${advice}`, 'items')
  }
  if (
    type === 'updateSmartArt' &&
    (operation as { readonly type?: unknown } | null | undefined)?.type === 'node.picture'
  ) {
    const advice = 'move media through content.transfer or a Host path'
    throw refuse(`${place} may not carry a SmartArt picture source; ${advice}`, 'operation')
  }
  // Either list may be absent, but one that is given must hold at least one name: [] fails by its
  // length, [''] because an empty string is falsy in every.
  for (const [name, kind] of type === 'manifest.get' ? ASKED : []) {
    const { [name]: asked } = command
    const isSound = Array.isArray(asked) && asked.length > 0 && asked.every((one) => typeof one === 'string' && one)
    if (asked !== undefined && !isSound) {
      throw refuse(`PPTX editor manifest ${name} must be a non-empty array of ${kind} names`, name)
    }
  }
  // The mere presence of the key is refused, whatever its value, and with a code of its own:
  // NotSupported instead of InvalidArgument.
  if (type === 'package.file.read' && 'encoding' in command) {
    const message = 'package.file.read no longer accepts encoding. Use package.file.export for binary parts.'
    throw refuse(message, 'encoding', 'NotSupported')
  }
}

/** Refuses texts for cells that nobody would see, since a merged one covers them. */
export function refuseCoveredCells({ slides }: PptxDocument, commands: readonly AiCommandInput[]): void {
  for (const [commandIndex, command] of commands.entries()) {
    const { type, slideId, elementId } = command
    const { rowIndex, columnIndex } = command as unknown as { rowIndex: number; columnIndex: number }
    if (type !== 'updateTableCell') continue
    // What comes before in the call may change which cells are covered.
    if (commands.slice(0, commandIndex).some((one) => one.elementId === elementId && one.type !== type)) continue
    // A slide or table that isn't found, as when the same call makes it, is no reason to refuse
    // here.
    const table = slides.find(({ id }) => id === slideId)?.elements.find(({ id }) => id === elementId)
    const place = table?.type === 'table' && coveringCell(table, rowIndex, columnIndex)
    if (!place) continue
    const message = `Cell ${rowIndex}, ${columnIndex} is covered by a merged one. Write to that: rowIndex ${place.row}, columnIndex ${place.column}.`
    throw aiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}].columnIndex` })
  }
}

/** Where the merged cell begins that covers a place of a table. */
function coveringCell({ rows }: PptxTable, row: number, column: number) {
  const covered = rows[row]?.cells[column]
  if (!covered?.merged && !covered?.hMerge && !covered?.vMerge) return undefined
  // The beginning is sought only above and to the left, the place itself left out. For row 1,
  // column 2, a cell at 0, 1 with both spans 2 is a hit, since 0 + 2 > 1 and 1 + 2 > 2.
  const starts = rows.slice(0, row + 1).flatMap(({ cells }, top) =>
    cells.slice(0, column + 1).flatMap(({ rowSpan = 1, colSpan = 1 }, left) => {
      const isAround = top + rowSpan > row && left + colSpan > column && (top !== row || left !== column)
      return isAround ? [{ row: top, column: left }] : []
    }),
  )
  // Rows are walked from the top, so the first hit is the topmost. With no hit the result is
  // undefined, and the command passes.
  return starts[0]
}

/** Refuses what would be answered with success, and leave something else than was asked for. */
export function refuseVainCommands({ slides }: PptxDocument, commands: readonly AiCommandInput[]): void {
  for (const [commandIndex, command] of commands.entries()) {
    const {
      type,
      slideId,
      elementId,
      slideIds,
      text,
      index,
      count = 1,
    } = command as AiCommandInput & {
      readonly slideIds?: readonly string[]
      readonly index?: number
      readonly count?: number
    }
    const refuse = (field: string, message: string) =>
      aiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}].${field}` })
    if (type === 'addSlideComment' && !String(text).trim()) throw refuse('text', 'A comment needs words.')
    if (type === 'replaceText') {
      // Ids given by earlier commands of the call count too, so that one call can create a slide
      // and replace text on it.
      const made = commands.slice(0, commandIndex).map(({ id }) => id)
      const unknown = slideIds?.find((id) => !slides.some((slide) => slide.id === id) && !made.includes(id))
      if (unknown !== undefined) {
        throw refuse('slideIds', `There is no slide "${unknown}". document.get lists the slides with their ids.`)
      }
    }
    if (type !== 'deleteTableRows' && type !== 'deleteTableColumns') continue
    const table = slides.find(({ id }) => id === slideId)?.elements.find(({ id }) => id === elementId)
    // After an earlier command on the same table, of whatever type, the number of lines known here
    // may be out of date, so the check steps aside.
    if (table?.type !== 'table' || commands.slice(0, commandIndex).some((one) => one.elementId === elementId)) continue
    const lines = type === 'deleteTableRows' ? table.rows.length : table.colWidths.length
    // Only a stretch from the very first line to the last or beyond is refused: with 2 rows, index
    // 0 and count 2 are, while index 1 and count 5 leave row 0 standing. Without a count one line
    // is meant.
    if (index === 0 && count >= lines) {
      const message = `A table keeps a row and a column, and this one has ${lines} here. deleteSelection removes it whole.`
      throw refuse('count', message)
    }
  }
}
