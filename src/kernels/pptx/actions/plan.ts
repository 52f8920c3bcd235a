import { KernelFailure } from '@/kernels/frame'
import { withoutForbiddenCharacters } from '@/ooxml'
import {
  type EditorAction,
  type PptxDocument,
  type PptxPlan,
  type PptxTransaction,
  themeOfLayout,
  themeOfSlide,
  validateEditorAction,
} from '@/presentation/model'
import { DeckEdit } from '../edit/deck-edit'
import type { TonesOf } from '../edit/words-ground'
import type { ActionTable } from './action'
import { animationActions } from './animations'
import { arrangeActions } from './arrange'
import { commentActions } from './comments'
import { deckActions } from './deck'
import { insertActions } from './insert'
import { lookActions } from './look'
import { objectActions } from './objects'
import { slideActions } from './slides'
import { tableActions } from './tables'
import { textActions } from './text'

const ACTIONS: ActionTable = {
  ...slideActions,
  ...deckActions,
  ...insertActions,
  ...textActions,
  ...lookActions,
  ...tableActions,
  ...objectActions,
  ...arrangeActions,
  ...animationActions,
  ...commentActions,
}

export interface PlanOptions {
  readonly id?: string
  readonly actorId?: string
  readonly timestamp?: number
  /** One for each action: what only the application can measure. */
  readonly measurements?: readonly unknown[]
}

/** Vertical tabs break lines: they are written as elements. */
const writableText = (text: string) =>
  text.includes('\v') ? text.split('\v').map(withoutForbiddenCharacters).join('\v') : withoutForbiddenCharacters(text)

/** The value with texts that the file can hold, so that it says what the screen shows. The same object where they are. */
function writable<Value>(value: Value): Value {
  if (typeof value === 'string') return writableText(value) as Value
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return value
  if (Array.isArray(value)) {
    const items = value.map(writable)
    return items.some((item, index) => item !== value[index]) ? (items as Value) : value
  }
  const changed = Object.entries(value).flatMap(([name, member]) => {
    const next = writable(member)
    return next === member ? [] : [[name, next] as const]
  })
  return changed.length > 0 ? { ...value, ...Object.fromEntries(changed) } : value
}

/** Theme colours and fonts on a slide are those of its own master. */
function inThemeOf(edit: DeckEdit, action: EditorAction, perform: () => void): void {
  const { deck } = edit
  const slide = 'slideId' in action ? deck.slides.find(({ id }) => id === action.slideId) : undefined
  // A slide that gets another layout looks as that one's master says.
  const wanted = 'layoutId' in action ? action.layoutId : 'layout' in action ? action.layout : undefined
  const layout = deck.layouts?.find(({ id }) => id === wanted)
  const theme = layout ? themeOfLayout(deck, layout) : themeOfSlide(deck, slide)
  if (!slide || theme === deck.theme) return perform()
  edit.deck = { ...deck, theme }
  perform()
  edit.deck = edit.operations.length > 0 ? { ...edit.deck, theme: deck.theme } : deck
}

/**
 * What the actions do to a deck, each seeing those before it. The same deck, actions and options always give the same
 * plan: nothing here reads a clock or draws lots.
 */
export function planActions(
  deck: PptxDocument,
  actions: readonly EditorAction[],
  options: PlanOptions = {},
  loadPart?: (path: string) => string | undefined,
  tonesOf?: TonesOf,
): PptxPlan {
  const { id = actions.map(({ type }) => type).join('+') || 'nothing', measurements = [] } = options
  let now = deck
  const transactions = actions.map((action, index): PptxTransaction => {
    const actorId = action.actorId ?? options.actorId
    const timestamp = action.timestamp ?? options.timestamp
    const facts = {
      ...(actorId !== undefined && { actorId }),
      ...(timestamp !== undefined && { timestamp }),
    }
    const edit = new DeckEdit(now, { ...facts, measurement: measurements[index] }, loadPart, tonesOf)
    try {
      validateEditorAction(action)
      const perform = Object.hasOwn(ACTIONS, action.type) ? ACTIONS[action.type] : undefined
      if (!perform) throw new KernelFailure('NotSupported', `The action "${action.type}" is not supported.`)
      inThemeOf(edit, action, () => (perform as (edit: DeckEdit, action: EditorAction) => void)(edit, writable(action)))
    } catch (cause) {
      const known = cause instanceof KernelFailure ? cause : undefined
      const message = cause instanceof Error ? cause.message : String(cause)
      const details = { ...known?.details, actionIndex: index }
      throw new KernelFailure(known?.code ?? 'InvalidAction', message, details, { cause })
    }
    now = edit.deck
    return { id: actions.length === 1 ? id : `${id}:${index}`, ...facts, operations: edit.operations }
  })
  const facts = {
    ...(options.actorId !== undefined && { actorId: options.actorId }),
    ...(options.timestamp !== undefined && { timestamp: options.timestamp }),
  }
  return {
    transaction: { id, ...facts, operations: transactions.flatMap(({ operations }) => operations) },
    transactions,
  }
}
