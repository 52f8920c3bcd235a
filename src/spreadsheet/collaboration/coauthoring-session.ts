import {
  CoauthoringClient,
  type CoauthoredDocument,
  type CoauthoringOptions,
  CoauthoringRefusedError,
  type CollaborationAdapter,
  refusalOf,
  type ReplayTransaction,
} from '@/core/collaboration'
import {
  type SheetRange,
  type SpreadsheetAction,
  type TransactionResult,
  type WorkbookState,
  type XlsxKernelSession,
} from '../session'
import { actionScopes, copiedScopes, isWholeSheet, makesNames } from './action-scopes'
import { withCellsCopied, withSheetCopied } from './copies'
import {
  movedActions,
  movesCells,
  neededScopes,
  noteSurroundings,
  scopesNow,
  setScopes,
  takesNewTexts,
  withNewColumns,
} from './moved-actions'
import { sharedPictures } from './picture-references'

export type WorkbookTransaction = ReplayTransaction<SpreadsheetAction>

export interface WorkbookCoauthoringOptions extends CoauthoringOptions<TransactionResult> {
  /** Told of edits that were refused after they had been made. */
  readonly onRefused?: (error: CoauthoringRefusedError) => void
  /** Somebody has deleted cells before a pasted block could fill them. The rest of it is there. */
  readonly onCellsLost?: (address: string, text: string) => void
}

/** Numbers of new sheets are chosen far from those of files, so that two people don't choose the same. */
const [FIRST_SHEET, LAST_SHEET] = [10_000, 65_000]

function newSheetNumber(session: XlsxKernelSession): number {
  const taken = new Set(session.getSnapshot().workbook.worksheets.map(({ id }) => id))
  for (;;) {
    const number = FIRST_SHEET + Math.floor(Math.random() * (LAST_SHEET - FIRST_SHEET))
    if (!taken.has(`sheet-${number}`)) return number
  }
}

/** Far above those of files, for the same reason. */
const newCommentNumber = () => 2 ** 32 + Math.floor(Math.random() * 2 ** 46)

/** Sheets can be named in several ways; others are told by which id. */
function withSheetIds(action: SpreadsheetAction, session: XlsxKernelSession): SpreadsheetAction {
  const given = action as Readonly<Record<string, unknown>>
  const ids = ['sheet', 'sourceSheet', 'targetSheet'].flatMap((field) => {
    const { [field]: reference } = given
    const id = typeof reference === 'string' ? session.view.getWorksheet(reference)?.id : undefined
    return id === undefined || id === reference ? [] : [[field, id]]
  })
  const { options } = given as { readonly options?: SpreadsheetAction }
  const named = options && 'sheet' in options ? withSheetIds(options, session) : options
  if (named !== options) ids.push(['options', named as never])
  return ids.length > 0 ? ({ ...action, ...Object.fromEntries(ids) } as SpreadsheetAction) : action
}

/** Searches end where the time is up, and so not everywhere at the same values: the others get what was found here. */
function withSolutions(actions: readonly SpreadsheetAction[], session: XlsxKernelSession) {
  const isOpen = (action: SpreadsheetAction) =>
    (action.type === 'solver.solve' || action.type === 'whatIf.goalSeek') && !action.solution
  return actions.some(isOpen) ? session.analyseAtOnce(actions) : actions
}

type Replacing = Extract<SpreadsheetAction, { readonly type: 'workbook.replace' }>

/** More cells are looked for again wherever the change is carried out, which takes less to send. */
const MOST_FOUND = 2000

/** What others write meanwhile wasn't among the cells that were found. */
function withFoundCells(action: Replacing, { view }: XlsxKernelSession): Replacing {
  const { items, total } = view.findPage(action.query, action.options ?? {}, { limit: MOST_FOUND })
  if (total > MOST_FOUND) return action
  const found: Record<string, string[]> = {}
  for (const { sheetId, address } of items) (found[sheetId] ??= []).push(address)
  return { ...action, found }
}

const makesSheet = (action: SpreadsheetAction): action is SpreadsheetAction & { readonly sheetId?: number } =>
  action.type === 'sheet.add' || action.type === 'sheet.duplicate'

function sharedWorkbook(
  session: XlsxKernelSession,
  onLost: (address: string, text: string) => void,
): CoauthoredDocument<SpreadsheetAction, TransactionResult> {
  const workbook = () => session.getSnapshot().workbook
  /** The workbook at each checkpoint. */
  const states = new Map<number, WorkbookState>()
  return {
    format: 'xlsx',
    idSpaces: [],
    prepare: (actions) =>
      withSolutions(actions, session).map((given, index) => {
        const action = withSheetIds(given, session)
        noteSurroundings(action, workbook)
        if (makesSheet(action) && action.sheetId === undefined) {
          return { ...action, sheetId: newSheetNumber(session) }
        }
        if (action.type === 'workbook.replace') {
          // The others read what was typed as it was meant here.
          const { locale } = workbook().locale ?? {}
          const replacing = locale ? { ...action, options: { locale, ...action.options } } : action
          // After others of the same step, words may stand elsewhere.
          return index === 0 ? withFoundCells(replacing, session) : replacing
        }
        // Others may look at another sheet.
        if (action.type === 'name.define') return { seenOn: workbook().activeSheetId, ...action }
        if (action.type === 'comment.add') return { commentId: newCommentNumber(), ...action }
        return action
      }),
    plan(transaction) {
      const { id, actorId, actorName, timestamp, intents } = transaction
      const scopes = actionScopes(intents)
      const author = { actorId, ...(actorName !== undefined && { actorName }) }
      return {
        scopes,
        details: neededScopes(intents, workbook),
        sets: setScopes(intents, workbook),
        carryOut: () => session.applyCollaboration({ id, intents, timestamp, ...author }).result,
        wasNoop: (result) => result.noop,
      }
    },
    moved(transaction, madeUpon, madeTo) {
      const [before, after] = [madeUpon, madeTo].map((checkpoint) => states.get(checkpoint))
      const names = before?.worksheets ?? []
      const isRenamed = workbook().worksheets.some(({ id, name }) =>
        names.some((one) => one.id === id && one.name !== name),
      )
      const follow = session.followCells(madeUpon) ?? (isRenamed ? (cells: SheetRange) => cells : undefined)
      const around = { workbook, names, onLost }
      const given =
        before && after ? withSheetCopied(transaction.intents, before, after, workbook()) : transaction.intents
      const moved = follow ? movedActions(after ? withCellsCopied(given, follow, after) : given, follow, around) : given
      if (moved && takesNewTexts(moved, workbook)) return undefined
      const intents = moved && withNewColumns(moved, workbook)
      return intents === transaction.intents ? transaction : intents && { ...transaction, intents }
    },
    movesParts: ({ intents }) => intents.some(movesCells),
    partsNow(parts, since) {
      const follow = session.followCells(since)
      return follow ? scopesNow(parts, follow) : parts
    },
    isHeldBriefly: isWholeSheet,
    partsRead: copiedScopes,
    makesNames,
    checkpoint() {
      const checkpoint = session.checkpoint()
      states.set(checkpoint, workbook())
      return checkpoint
    },
    restore: (checkpoint) => session.restoreCheckpoint(checkpoint),
    dropCheckpoint(checkpoint) {
      states.delete(checkpoint)
      session.dropCheckpoint(checkpoint)
    },
    batch: (change) => session.batchChanges(change),
    media: sharedPictures(session),
  }
}

/** An open workbook that several people work on. It has to be opened with `collaboration`. */
export class WorkbookCoauthoringSession extends CoauthoringClient<SpreadsheetAction, TransactionResult> {
  constructor(
    session: XlsxKernelSession,
    adapter: CollaborationAdapter<WorkbookTransaction>,
    options: WorkbookCoauthoringOptions = {},
  ) {
    let detach = () => {}
    super(
      sharedWorkbook(session, (address, text) => options.onCellsLost?.(address, text)),
      adapter,
      {
        ...options,
        onEnded(reason) {
          detach()
          options.onEnded?.(reason)
        },
      },
    )
    detach = session.attachCollaboration({
      apply: ({ actions }) => {
        const { result, rejection, done } = this.edit(actions as readonly SpreadsheetAction[])
        if (rejection) throw refusalOf(rejection)
        void done.then((outcome) => {
          if (outcome.status === 'rejected') options.onRefused?.(new CoauthoringRefusedError(outcome))
        })
        return result!
      },
      dispose: () => void this.documentClosed(),
    })
  }
}
