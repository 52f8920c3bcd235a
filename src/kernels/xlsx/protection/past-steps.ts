import { isStructureLocked } from '@/spreadsheet/session/model'
import { hasSameSource, type Sheet, type WorkbookContent } from '../store'

/*
 * Protection is no step of the history: going back leaves it as it is. What it has closed since stays as it is, too, until
 * somebody ends it.
 */

const SETS_PROTECTION = /^protection\.(?:sheet|workbook)\.(?:set|clear)$/

/** Whether a batch does nothing but protect sheets and the workbook, or end that. */
export const areAboutProtection = (actions: readonly unknown[]): boolean =>
  actions.every((action) => SETS_PROTECTION.test(String((action as { readonly type?: unknown } | null)?.type)))

const sheetOf = ({ sheets }: WorkbookContent, key: number) => sheets.find((sheet) => sheet.key === key)

/** Gives states of the workbook the protection that it has now. What they share stays shared. */
export function protectedAs(now: WorkbookContent): (content: WorkbookContent) => WorkbookContent {
  const contents = new Map<WorkbookContent, WorkbookContent>()
  const known = new Map<Sheet, Sheet>()
  const knownSettings = new Map<Sheet['settings'], Sheet['settings']>()
  const protectedSheet = (sheet: Sheet): Sheet => {
    const protection = sheetOf(now, sheet.key)?.settings.protection
    if (!sheetOf(now, sheet.key) || sheet.settings.protection === protection) return sheet
    const shared = knownSettings.get(sheet.settings)
    const settings = shared && shared.protection === protection ? shared : { ...sheet.settings, protection }
    knownSettings.set(sheet.settings, settings)
    return { ...sheet, settings }
  }
  return (content) => {
    for (const sheet of content.sheets) if (!known.has(sheet)) known.set(sheet, protectedSheet(sheet))
    if (!contents.has(content)) {
      const { protection: _, ...rest } = content
      const sheets = content.sheets.map((sheet) => known.get(sheet)!)
      contents.set(content, { ...rest, sheets, ...(now.protection && { protection: now.protection }) })
    }
    return contents.get(content)!
  }
}

const tabs = ({ sheets }: WorkbookContent) => JSON.stringify(sheets.map(({ key, name }) => [key, name]))

/** The workbook when a step was made, along with the sheets that it deleted: they come back, and may go again. */
export function whenMade(before: WorkbookContent, now: WorkbookContent): WorkbookContent {
  const gone = before.sheets.filter(({ key }) => !sheetOf(now, key))
  return gone.length > 0 ? { ...now, sheets: [...now.sheets, ...gone] } : now
}

/** Whether a step between two states would change what has been protected since `made`, when the step was. */
export function isClosedBy(
  now: WorkbookContent,
  made: WorkbookContent,
  before: WorkbookContent,
  after: WorkbookContent,
): boolean {
  const isLocked = isStructureLocked(now.protection) && now.protection !== made.protection
  if (isLocked && tabs(before) !== tabs(after)) return true
  return now.sheets.some(({ key, settings: { protection } }) => {
    const isNew = protection?.enabled && sheetOf(made, key)?.settings.protection !== protection
    return isNew && isEdited(before, after, key)
  })
}

/** Whether a step did something to a sheet, not only to others that it calculates with. */
function isEdited(before: WorkbookContent, after: WorkbookContent, key: number): boolean {
  const [one, other] = [sheetOf(before, key), sheetOf(after, key)]
  if (!one || !other) return one !== other
  const shapes: number[] = []
  for (let move = after.moves; move && move !== before.moves; move = move.before) {
    const { change } = move
    if (change.type === 'sort') shapes.push(change.area.sheet)
    else if (change.type === 'move') shapes.push(change.source.sheet, change.target.sheet)
    else shapes.push(change.sheet)
  }
  const mayFollow = !shapes.includes(key) && (shapes.length > 0 || tabs(before) !== tabs(after))
  return !hasSameSource(one, other, () => true, mayFollow)
}
