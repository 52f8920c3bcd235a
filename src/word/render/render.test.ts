/*
 * Checks the calculations behind the rendered document on plain data, without building any DOM:
 * colours, tracked changes and their balloons, content controls, resizing and cropping, decimal
 * tabs, and page numbers in fields. Each test makes its own blocks, revisions or styles and passes
 * them straight to the function it checks, so no state is shared and the order of the tests
 * doesn't matter. Where wording is produced, a stand-alone translator such as String takes the
 * place of real messages, which ties expectations to message keys and values and not to a
 * language. Several functions also take their own earlier result, and there the tests check what
 * is carried over.
 */
import { expect, test } from 'vitest'
import {
  createParagraph,
  type ContentControl,
  type FieldNode,
  type InlineNode,
  type ParagraphBlock,
  type ParagraphFormat,
  type TextFormat,
  type WordComment,
  type WordRevision,
  type WordStyle,
} from '@/word/model'
import { groupContentControlBlocks, type ControlSegment } from './controls/control-groups'
import { cropByHandle, fullCrop } from './gestures/crop'
import { resizeByHandle } from './gestures/resize-by-handle'
import { fieldPageTexts, pagesOfFields } from './paragraph/field-page-texts'
import { lengthBeforePoint } from './paragraph/tab-layout'
import { balloonOptions, revisionBalloonItems } from './review/balloons'
import { foldBlocksForFocus } from './review/focus-folds'
import { describeFormatChange, describeParagraphFormatChange } from './review/format-changes'
import { defaultRevisionMarkup, normalizeRevisionMarkup, type RevisionMarkupOptions } from './review/markup-options'
import { exclusionStyles } from './paragraph/paragraph-style'
import { authorColorsOf } from './review/author-colors'
import { defaultReviewDisplay, type RevisionKind, revisionVisibility } from './review/review-display'
import { documentColorCss, textEffectStyle } from './runs/text-effects'

test('colours of the theme follow the document, and nothing else gets into the style', () => {
  // A lumMod of 0.6 becomes 60% of the colour mixed with black; the hex value inside var() is what
  // CSS falls back to when the custom property isn't set.
  expect(documentColorCss({ theme: 'accent1', lumMod: 0.6 })).toBe(
    'color-mix(in srgb, var(--qrn-kit-docx-accent1-color, #4472c4) 60%, black)',
  )
  expect(documentColorCss({ value: 'FF0000', opacity: 0.5 })).toBe('color-mix(in srgb, #FF0000 50%, transparent)')
  // Colour values end up in CSS text, so one that could close the declaration or the var() must
  // give undefined and not a partly cleaned string. The theme name in the next check is held to
  // the same rule.
  expect(documentColorCss({ value: 'red;background:url(x)' })).toBeUndefined()
  expect(documentColorCss({ theme: 'x) url(y' })).toBeUndefined()
  expect(textEffectStyle({ outline: { widthPt: 0, color: { value: '000000' } } })).toBeUndefined()
})

test('stored markup options keep what is valid of them', () => {
  // Mixes values to be kept with values to be dropped: the mark, the width of 9 and the numeric
  // initials must fall back to their defaults one by one, while the colour and the balloon setting
  // survive. One bad entry must not discard the rest.
  const stored = {
    insertionMark: 'blink',
    deletionColor: 'teal',
    balloonWidthIn: 9,
    balloons: 'inline',
    userInitials: 1,
  }
  const expected = { ...defaultRevisionMarkup(), deletionColor: 'teal', balloons: 'inline' }
  expect(normalizeRevisionMarkup(stored)).toEqual(expected)
  expect(normalizeRevisionMarkup('broken')).toEqual(defaultRevisionMarkup())
})

// A mark of null means that visible text is drawn like any other. Changes of a hidden reviewer
// look as they do in the final view: insertions are plain text and deletions are gone. A deletion
// also leaves the text when balloons show it.
test.each<[RevisionKind, view: string, Partial<RevisionMarkupOptions>, visible: boolean, mark: string | null]>([
  ['insert', 'original', {}, false, null],
  ['delete', 'original', {}, true, null],
  ['insert', 'final', {}, true, null],
  ['delete', 'final', {}, false, null],
  ['insert', 'all', {}, true, 'underline'],
  ['delete', 'all', {}, true, 'strikethrough'],
  ['moveFrom', 'all', {}, true, 'doubleStrikethrough'],
  ['delete', 'all', { balloons: 'balloons' }, false, null],
  ['insert', 'all', { hiddenReviewers: ['Ada'] }, true, null],
  ['delete', 'all', { hiddenReviewers: ['Ada'] }, false, null],
  ['delete', 'all', { showInsertionsDeletions: false }, false, null],
])('a tracked %s in the view "%s" with %o', (kind, view, options, visible, mark) => {
  // Options of a row are laid over the defaults, so a row with {} states the default behaviour,
  // and changing a default can break rows that don't mention it.
  const context = { ...defaultReviewDisplay, preferences: { ...defaultRevisionMarkup(), ...options } }
  expect(revisionVisibility(kind, 'Ada', view, context)).toMatchObject({ visible, mark })
})

test('who changed a document and who commented on it have colours of their own', () => {
  const revisions: WordRevision[] = [{ id: 'r', type: 'insert', author: 'Clara Wetterau', status: 'pending' }]
  const comments: WordComment[] = [{ id: 'c', author: 'Piet Sander', text: '', createdAt: 0 }]
  const colors = authorColorsOf({ revisions, comments })
  expect(new Set(colors.values()).size).toBe(2)
  // When her last change is accepted, he keeps his colour, whoever comes next.
  const next = authorColorsOf({ revisions: [{ ...revisions[0]!, author: 'Ines Okafor' }], comments }, colors)
  // The order of the map counts here: both earlier authors stay in front with their colours,
  // although the first has no revision left, and the newcomer is appended with a third colour.
  expect([...next].slice(0, 2)).toEqual([...colors])
  expect(new Set(next.values()).size).toBe(3)
  // Carets of those who work in the document now have the colours of their changes.
  const present = new Map([['Ines Okafor', colors.get('Piet Sander')!]])
  // The colour given by presence wins over the remembered one. It belonged to the commenter until
  // now, so for three different colours to remain, the commenter has to move to another.
  const shared = authorColorsOf({ revisions, comments }, next, present)
  expect(shared.get('Ines Okafor')).toBe(present.get('Ines Okafor'))
  expect(new Set(shared.values()).size).toBe(3)
  // Compared by identity: when nothing changes, the map that was passed in comes back itself, so
  // callers can compare references to see whether colours changed.
  expect(authorColorsOf({ revisions, comments }, shared, present)).toBe(shared)
})

test('one format for several paragraphs is said once', () => {
  // Both paragraphs carry the same revision id, which is what lets their changes be told as one
  // balloon anchored at both blocks with a single line.
  const propertyRevision = { id: 'r', author: 'Ada', previous: {} }
  const blocks = ['a', 'b'].map((id) => ({ ...createParagraph(id, id), propertyRevision }) as ParagraphBlock)
  const revisions: WordRevision[] = [{ id: 'r', type: 'format', author: 'Ada', status: 'pending' }]
  const [balloon, ...others] = revisionBalloonItems(blocks, revisions, balloonOptions(String))
  expect(others).toEqual([])
  expect(balloon).toMatchObject({ anchorBlockIds: ['a', 'b'], lines: [expect.any(String)] })
})

test.each<[ParagraphFormat, ParagraphFormat, string]>([
  [{ listType: 'decimal', leftIndentPt: 36 }, { listType: 'decimal', listLevel: 1, leftIndentPt: 72 }, 'listLevel'],
  [{}, { listType: 'bullet', leftIndentPt: 36 }, 'bulleted'],
  [{ listType: 'bullet', leftIndentPt: 36 }, { alignment: 'center' }, 'align.center, notInList'],
  [{ listType: 'bullet' }, { listType: 'bullet', leftIndentPt: 36 }, 'indentLeft'],
])('a change in lists is named, not the indents that came with it: %j %j', (before, after, said) => {
  // String called as translator returns the message key and ignores the values, so what is left
  // after removing the prefix is the end of each key. An indent of 36 is left unsaid when the
  // bullet arrives with it, but is named in the last row, where the list itself stays the same.
  const text = describeParagraphFormatChange({ format: before }, { format: after }, String)
  expect(text.replaceAll('docx.trackChanges.format.', '')).toBe(said)
})

test('a change of style says its name, not the id that a file gave it, nor formats that it brings', () => {
  const styles = [{ id: 'a3', name: 'Clause', type: 'paragraph' }] as readonly WordStyle[]
  // Returns just the value put into a message. If the lost alignment, spacing or line setting were
  // described too, the result would be longer than the style's name.
  const translate = (_key: string, values?: { readonly value?: unknown }) => String(values?.value)
  const before = { format: { alignment: 'center', spaceAfterPt: 10, keepLinesTogether: true } } as const
  expect(describeParagraphFormatChange(before, { format: {}, styleId: 'a3' }, translate, styles)).toBe('Clause')
})

// In the second row the paragraph drops justify and gains a spacing of 6, yet the style has both,
// so nothing changes in effect and the general word is used. In the third, dropping an explicit
// false lets the style's true through, which is a change to name.
test.each<[ParagraphFormat, ParagraphFormat, string]>([
  [{ alignment: 'center' }, {}, 'align.justify'],
  [{ alignment: 'justify' }, { spaceAfterPt: 6 }, 'paragraph'],
  [{ keepWithNext: false }, {}, 'keepWithNext'],
])('what a paragraph no longer says itself is as its style has it: %j %j', (before, after, said) => {
  const paragraphFormat = { alignment: 'justify', spaceAfterPt: 6, keepWithNext: true }
  // Neither side passes a styleId, so the expected texts depend on paragraphs without one taking
  // their formats from this style.
  const styles = [{ id: 'Normal', name: 'Normal', type: 'paragraph', paragraphFormat }] as readonly WordStyle[]
  const text = describeParagraphFormatChange({ format: before }, { format: after }, String, styles)
  expect(text.replaceAll('docx.trackChanges.format.', '')).toBe(said)
})

test('formats that take turns in the cells of a row are said once each', () => {
  const propertyRevision = { id: 'centred', author: 'Ada', previous: {} }
  // Each block has two changes, one of the paragraph and one of its text, so in document order the
  // two ids alternate. Merging only direct neighbours would give six balloons instead of two.
  const blocks = ['a', 'b', 'c'].map((id) => {
    const { children, ...rest } = createParagraph(id, id)
    const bold = { id: `${id}-bold`, type: 'revision', revisionId: 'bold', changeType: 'format', children } as const
    return { ...rest, children: [bold], propertyRevision } as ParagraphBlock
  })
  const revisions = ['centred', 'bold'].map((id): WordRevision => ({ id, type: 'format', status: 'pending' }))
  const balloons = revisionBalloonItems(blocks, revisions, balloonOptions(String))
  expect(balloons.map(({ revisionIds, anchorBlockIds }) => [...revisionIds, ...anchorBlockIds])).toEqual([
    ['centred', 'a', 'b', 'c'],
    ['bold', 'a', 'b', 'c'],
  ])
})

test('one deletion over several paragraphs is one balloon, and accepted ones have none', () => {
  const deleted = (id: string, text: string, revision: string): ParagraphBlock => {
    const children = createParagraph(id, text).children
    return {
      ...createParagraph(id),
      children: [
        { id: `${id}-change`, type: 'revision', revisionId: revision, changeType: 'delete', author: 'Ada', children },
      ],
    }
  }
  // Revision r1 spans two blocks and must become one balloon with a line for each. The text of r2
  // is still wrapped in its revision node, so its accepted status has to come from the list of
  // revisions.
  const blocks = [deleted('a', 'one', 'r1'), deleted('b', 'two', 'r1'), deleted('c', 'three', 'r2')]
  const revision = (id: string, status: WordRevision['status']) =>
    ({ id, type: 'delete', status, author: 'Ada' }) as WordRevision
  const list = revisionBalloonItems(
    blocks,
    [revision('r1', 'pending'), revision('r2', 'accepted')],
    balloonOptions(String),
  )
  // Matching an array this way also compares its length, so a second balloon for r2 would fail
  // here.
  expect(list).toMatchObject([
    { kind: 'delete', revisionIds: ['r1'], anchorBlockIds: ['a', 'b'], author: 'Ada', lines: ['one', 'two'] },
  ])
})

test('a change of format says what it did, also to a text that was deleted afterwards', () => {
  const word = (format: TextFormat): InlineNode => ({ id: 'text', type: 'text', text: 'nuts', format })
  const underlined = word({ bold: true, underline: 'single' })
  const deletion: InlineNode = {
    id: 'gone',
    type: 'revision',
    revisionId: 'r1',
    changeType: 'delete',
    children: [underlined],
  }
  // Keeps the last part of the key and adds the value, if there is one. Bold is set before and
  // after, so underline alone may be named.
  const translate = (key: string, { value = '' } = {}) => `${key.split('.').at(-1)} ${value}`.trim()
  // The same words are expected for the bare text and for the text inside a deletion: the
  // comparison has to look through the wrapper.
  for (const node of [underlined, deletion]) {
    expect(describeFormatChange([word({ bold: true })], [node], translate)).toBe('fontDetail underline')
  }
})

test('blocks stand in the frames of the controls around them, nested ones inside', () => {
  const control = (id: string, rootBlockIds: string[], parentId?: string) =>
    ({ id, rootBlockIds, parentId }) as unknown as ContentControl
  // Turns segments into nested lists that are easy to compare: a control becomes an object keyed
  // by its id, and loose blocks become a list of their ids.
  const outline = (segments: readonly ControlSegment<{ id: string }>[]): unknown =>
    segments.map((one) => (one.control ? { [one.control.id]: outline(one.children) } : one.blocks.map(({ id }) => id)))
  const blocks = ['a', 'b', 'c', 'd'].map((id) => ({ id }))
  // Block c is listed by both controls, but must appear once, in the inner frame, which parentId
  // places inside the outer one.
  const controls = [control('outer', ['b', 'c']), control('inner', ['c'], 'outer')]
  expect(outline(groupContentControlBlocks(blocks, controls))).toEqual([
    ['a'],
    { outer: [['b'], { inner: [['c']] }] },
    ['d'],
  ])
})

// The side handle e ignores dy, so 100 + 30 gives 130 and the height stays 50. At the corner nw a
// dx of -50 widens to 150, and the height follows by the same factor, 50 × 1.5 = 75. Dragging s by
// -500 would give -450 and stops at the minimum of 10.
test.each([
  ['a side', { direction: 'e', dx: 30, dy: 99, proportional: false }, [130, 50]],
  ['a corner keeps the proportions', { direction: 'nw', dx: -50, dy: 0, proportional: true }, [150, 75]],
  ['never below the smallest size', { direction: 's', dx: 0, dy: -500, proportional: false }, [100, 10]],
] as const)('resizing: %s', (_, gesture, [width, height]) => {
  const size = { width: 100, height: 50, minimumWidth: 10, minimumHeight: 10 }
  expect(resizeByHandle({ ...gesture, ...size })).toEqual({ width, height })
})

test('cropping keeps the scale of the picture and gives back at most what was cut off', () => {
  // With 0.2 cut off, the 80 shown are 80% of the picture, so the whole is 100 wide. Cutting 0.4
  // at the right leaves 40% of it, hence 40. Pulling the left side out by far too much stops at a
  // crop of 0 and the full 100.
  const frame = { crop: fullCrop({ left: 0.2 }), width: 80, height: 100 }
  const cropped = cropByHandle(frame, 'e', 0.4, 0)
  expect(cropped.crop).toMatchObject({ left: 0.2, right: 0.4 })
  expect(cropped.width).toBeCloseTo(40)
  expect(cropByHandle(frame, 'w', -5, 0)).toMatchObject({ crop: { left: 0 }, width: 100 })
})

// The last point or comma in the first number decides. In "€ 1,234.50 net" the number begins at
// index 2 and its point is at 5, so 7 characters stand before it. A separator that occurs twice
// groups thousands, as does a single comma with three digits after it, unless the number starts
// with 0. A single point counts as decimal whatever follows. Without a number, the whole text
// stands before the tab.
test.each([
  ['12.5', '12'],
  ['€ 1,234.50 net', '€ 1,234'],
  ['1.234,5', '1.234'],
  ['1,234', '1,234'],
  ['0,125', '0'],
  ['1.234.567', '1.234.567'],
  ['none', 'none'],
])('a decimal tab aligns "%s" after "%s"', (text, before) => {
  expect(text.slice(0, lengthBeforePoint(text))).toBe(before)
})

test('a focused review folds what is far from its changes', () => {
  const blocks = ['a', 'b', 'c', 'd', 'e'].map((id) => createParagraph(id))
  // The direct neighbours c and e stay open as context for the change in d. The folded group takes
  // its id from its first and last block.
  const groups = foldBlocksForFocus(blocks, new Set(['d'])).map(({ id, collapsed }) => [id, collapsed])
  expect(groups).toEqual([
    ['fold:a:b', true],
    ['c', false],
    ['d', false],
    ['e', false],
  ])
})

test('fields show the page that they, or their targets, stand on', () => {
  const field = (id: string, instruction: string): FieldNode => {
    const [fieldType = ''] = instruction.split(' ')
    return { id, type: 'field', fieldType, instruction, children: [] }
  }
  const withChildren = (id: string, ...children: ParagraphBlock['children']) => ({ ...createParagraph(id), children })
  const pages = [
    {
      index: 0,
      blocks: [
        withChildren('a', field('own', 'PAGE'), field('other', 'PAGEREF chapter \\h'), field('all', 'NUMPAGES')),
      ],
    },
    { index: 1, blocks: [withChildren('b', { id: 'mark', type: 'bookmark', name: 'chapter', children: [] })] },
  ]
  const labels = new Map([
    [0, 'i'],
    [1, 'ii'],
  ])
  const texts = fieldPageTexts({ pages, labels })
  // PAGE gives the label of its own page, PAGEREF that of the page with the bookmark, and NUMPAGES
  // the plain count, not a label.
  expect(Object.fromEntries(texts)).toEqual({ own: 'i', other: 'ii', all: '2' })
  // The pages array is new but the texts come out equal, so the earlier map itself must be
  // returned. The check after this one has its bookmark on a page that isn't there yet, which
  // gives a question mark while the layout is incomplete.
  expect(fieldPageTexts({ pages: [...pages], labels }, texts)).toBe(texts)
  expect(fieldPageTexts({ pages: pages.slice(0, 1), labels, isComplete: false }).get('other')).toBe('?')
})

test('an index entry that leads to a bookmark has the first and the last page of that', () => {
  const entry = (id: string, code: string): FieldNode => {
    return { id, type: 'field', fieldType: 'XE', instruction: `XE ${code}`, children: [] }
  }
  // Start and end are paired by their shared sourceId, as the name is given at the start alone.
  const marker = (kind: 'bookmarkStart' | 'bookmarkEnd', more: object = {}) =>
    ({ id: kind, type: 'inlineGroup', sourceType: kind, sourceId: '7', children: [], ...more }) as const
  const children = [
    [marker('bookmarkStart', { name: 'Trip' })],
    [entry('trip', '"boats" \\r trip'), entry('here', '"oars"')],
    [marker('bookmarkEnd')],
  ]
  const pages = children.map((nodes, index) => ({
    index,
    blocks: [{ ...createParagraph(`p${index}`), children: nodes }],
  }))
  const labels = new Map(pages.map(({ index }) => [index, String(index + 1)]))
  // The range runs from the page of the start marker to that of the end marker, although the entry
  // stands on page 2. The name matches despite its different case, and results follow the order of
  // the fields, not of the pages.
  expect(pagesOfFields({ pages, labels }, new Set(['XE']))).toEqual([
    { fieldId: 'trip', pageLabel: '1' },
    { fieldId: 'trip', pageLabel: '3' },
    { fieldId: 'here', pageLabel: '2' },
  ])
})

test('beside an object that is wider than its column the other side has no room, not less than none', () => {
  const beside = [
    { side: 'left', width: 300, top: 10, bottom: 40 },
    { side: 'right', width: 100, top: 20, bottom: 60 },
  ] as const
  const widths = exclusionStyles(beside, 288).map(({ width }) => Number.parseFloat(String(width)))
  // Between 20 and 40 both objects stand side by side, and 288 - 300 would leave -12. Math.min
  // gives NaN if one width can't be parsed, so this also requires a numeric width in each style.
  expect(Math.min(...widths)).toBe(0)
})
