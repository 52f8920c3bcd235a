/*
 * Checks which paragraphs get a new direction when the texts of a shape change from one list to
 * another. Each row is turned into paragraphs as they were before, and the resulting actions are
 * flattened into a short list to compare.
 */
import { expect, test } from 'vitest'
import { directionActions } from './first-letter'

// `turned` alternates between a paragraph's index in the new text and its direction. An empty list
// means that nothing is changed, also where a line already runs the right way like its neighbours.
test.each<[before: string[], after: string[], turned: (number | string)[], rtl?: boolean | boolean[]]>([
  [[''], ['ا'], [0, 'rtl']],
  [
    ['One', '1. '],
    ['One', '1. א'],
    [1, 'rtl'],
  ],
  [
    ['One', ''],
    ['One', 'שלום', 'Two', 'עולם'],
    [1, 'rtl', 3, 'rtl'],
  ],
  // Written together with the line behind it.
  [[''], ['ا', ''], [0, 'rtl', 1, 'rtl']],
  [
    ['ا', ''],
    ['ا', 'ב', ''],
    [1, 'rtl', 2, 'rtl'],
    [true, false],
  ],
  [
    ['ا', ''],
    ['ا', '港', ''],
    [1, 'ltr', 2, 'ltr'],
    [true, true],
  ],
  [['One'], ['Oneا'], []],
  [['(One two)'], ['(ا)'], [0, 'rtl']],
  [['One two'], ['One ا'], []],
  [['שלום (keys)'], ['港（keys）'], [0, 'ltr'], true],
  [['One'], ['ا One'], []],
  [['ا'], ['ב'], []],
  [['ا'], ['Port'], [], true],
  [['One'], ['One', ''], []],
  [[''], ['ا'], [], true],
  [[''], ['港'], [0, 'ltr'], true],
  [[''], ['港', 'Port'], [0, 'ltr', 1, 'ltr'], true],
  // Names stand at the beginning of such lines, too.
  [[''], ['a'], [], true],
  [['The Port of S'], ['The Port of S.'], [], true],
  // Sentences would have their stop at the wrong end.
  [['ا', 'Port', 'It opens at ten'], ['ا', 'Port', 'It opens at ten.'], [1, 'ltr', 2, 'ltr'], true],
  [['We go in there.'], ['We go in there..'], [], true],
  [['ا', 'We go on.'], ['ا', 'We go on.', ''], [1, 'ltr', 2, 'ltr'], true],
  [['ا', ''], ['ا', 'We go on.', 'ب'], [1, 'ltr'], true],
])('%j becomes %j', (before, after, turned, rtl = false) => {
  // One `rtl` holds for all old paragraphs, a list gives each its own.
  const paragraphs = before.map((text, index) => ({ rtl: Array.isArray(rtl) ? rtl[index]! : rtl, runs: [{ text }] }))
  const actions = directionActions({ slideId: 's', elementId: 'e' }, paragraphs, before, after)
  // Another kind of action would show up by its type and fail the row.
  const shown = actions.flatMap((action) =>
    action.type === 'updateParagraphStyle'
      ? [action.ranges![0]!.paragraphIndex, action.rtl ? 'rtl' : 'ltr']
      : [action.type],
  )
  expect(shown).toEqual(turned)
})
