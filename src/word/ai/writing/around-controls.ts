/*
 * Works out how new text for a paragraph can leave its content controls standing. Both exported
 * functions take the controls of a paragraph from controlsWithin and hand old and new text to
 * changesAroundControls; where that gives nothing, the request is refused through takenApart.
 * rewritingAroundControls then sorts the changes into values to fill and words to exchange.
 * assertControlsStay only checks a replacement and throws or returns, so its caller still sends
 * the command itself.
 */
import {
  changesAroundControls,
  type ChangedStretch,
  compileFindQuery,
  type ContentControl,
  controlsWithin,
  type DocxCommand,
  type HeldControl,
  listRefusing,
  tickedBy,
  tracksChanges,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  type WordDocument,
} from '@/word/model'
import { invalid } from '../errors'
import { fillControl } from './control-value'

/**
 * An empty title or tag falls through to the next name, hence || and not ??.
 */
const nameOf = ({ title, tag, type }: ContentControl) => JSON.stringify(title || tag || type || 'text')

const takenApart = (type: string, { id: blockId }: ParagraphBlock, held: readonly HeldControl[]) =>
  invalid(
    `${type} would take content controls apart: ${held.map(({ control }) => nameOf(control)).join(', ')}. Fill them with contentControl.data.set, and tick check boxes with checkBox.update; context.get lists their ids when include names contentControls. The words around them can be changed by paragraph.setText with what the controls hold now; no command ran.`,
    { blockId },
  )

/** While changes are tracked, what was written in a control changes like other text: filling it in leaves no mark. */
const changesAsText = (document: WordDocument, { control, old, next }: ChangedStretch): boolean => {
  const { checkBox, choices, date, importedShowingPlaceholder: isAsking, lock = 'unlocked' } = control ?? {}
  // Check boxes, lists, dates, empty controls, those still showing their placeholder and values
  // with a line break are left to a fill.
  const isText = !checkBox && !choices && !date && !isAsking && old !== '' && !/[\r\n]/.test(next)
  // These two locks leave the content open to editing; a control with another lock goes through a
  // fill even while changes are tracked.
  return isText && (lock === 'unlocked' || lock === 'sdtLocked') && tracksChanges(document)
}

/**
 * What a new text for a paragraph with content controls means: other values for them, where the words around them stay, or
 * other words, around them or in them. Nothing for a paragraph without any.
 */
export function rewritingAroundControls(
  document: WordDocument,
  paragraph: ParagraphBlock,
  text: string,
): { readonly fills: readonly DocxCommand[]; readonly words: readonly ChangedStretch[] } | undefined {
  const held = controlsWithin(document, paragraph)
  if (held.length === 0) return undefined
  // No result means that the new text can't be laid around the controls, which differs from an
  // empty list: that one says nothing changes.
  const changes = changesAroundControls(held, 0, paragraphText(paragraph), text)
  if (!changes) throw takenApart('This text', paragraph, held)
  const isWords = (stretch: ChangedStretch) => !stretch.control || changesAsText(document, stretch)
  // The same test sorts fills and words, so no stretch is written twice.
  const fills = changes.flatMap((stretch): DocxCommand[] => {
    const { control, next } = stretch
    if (!control || isWords(stretch)) return []
    const { id, checkBox } = control
    if (!checkBox) {
      // Emptying a control is a kind of its own, not a text of no letters.
      const values = [next === '' ? ({ kind: 'empty' } as const) : ({ kind: 'text', text: next } as const)]
      return [fillControl(document, { type: 'contentControl.data.set', id, values })]
    }
    // Anything that tickedBy doesn't read as a tick clears the box. A box that has that state
    // already gets no command, and one without a state counts as clear.
    const checked = tickedBy(next, control) === true
    return checked === (checkBox.checked ?? false)
      ? []
      : [{ type: 'checkBox.update', target: { kind: 'contentControl', id }, checked }]
  })
  return { fills, words: changes.filter(isWords) }
}

/** Refuses to replace text everywhere where that would take a control apart, or give a list what it doesn't offer. */
export function assertControlsStay(
  document: WordDocument,
  { query, replacement, options, scope }: DocxCommand<'text.replaceAll'>,
  before: readonly DocxCommand[],
): void {
  if (scope || document.contentControls.length === 0 || query.trim() === '') return
  const expression = compileFindQuery(query, options)
  // Without the g flag, replacing inside one found text handles a single match and still fills in
  // groups such as $1.
  const single = new RegExp(expression.source, expression.flags.replace('g', ''))
  // A control that an earlier command fills is left out of the checks, as its content in this
  // document may be out of date by then.
  const isFilled = ({ id }: ContentControl) =>
    before.some((command) => command.type === 'contentControl.data.set' && command.id === id)
  for (const paragraph of paragraphsOf(document)) {
    const held = controlsWithin(document, paragraph).filter(({ control }) => !isFilled(control))
    if (held.length === 0) continue
    for (const { 0: found, index } of paragraphText(paragraph).matchAll(expression)) {
      // Touching isn't overlapping: a match from 5 to 8 concerns a control from 7 to 9, but not
      // one from 8 to 12.
      const concerned = held.filter(({ start, end }) => start < index + found.length && end > index)
      if (concerned.length === 0) continue
      const text = options?.useRegExp ? found.replace(single, replacement) : replacement
      // Here the text begins at the match, so its index goes along to keep positions those of the
      // paragraph.
      const changes = changesAroundControls(concerned, index, found, text)
      if (!changes) throw takenApart('text.replaceAll', paragraph, concerned)
      const list = listRefusing(document, paragraph, { from: index, to: index + found.length, text })
      if (list && !isFilled(list)) {
        const offered = (list.choices ?? []).map((choice) => JSON.stringify(choice.text)).join(', ')
        throw invalid(`text.replaceAll would change ${nameOf(list)}, which takes one of its choices: ${offered}.`, {
          blockId: paragraph.id,
        })
      }
      for (const { control, old, next } of changes) {
        const isWhole = concerned.some((one) => one.control === control && one.end - one.start === old.length)
        if (!control?.choices || !control.importedShowingPlaceholder || !isWhole) continue
        // Called for its refusal alone, and the command it returns is dropped: a list that shows
        // its placeholder and is replaced as a whole must get one of its choices.
        fillControl(document, {
          type: 'contentControl.data.set',
          id: control.id,
          values: [{ kind: 'text', text: next }],
        })
      }
    }
  }
}
