/*
 * Tests the review helpers on small documents built in memory. Most tests call the functions
 * directly with hand-made data, while the last one drives an editor through comments, tracked
 * deletions and their acceptance, then reads the result back in a second editor. The builders at
 * the top share one counter for ids, so equal texts still get different ids.
 */
import { expect, test } from 'vitest'
import {
  collectCommentAnchors,
  createBlankDocument,
  createParagraph,
  type InlineNode,
  type ParagraphBlock,
  type WordDocument,
} from '@/word/model'
import { createWordEditorController } from '@/word/session'
import { hasCopyLoss } from './checked-copy'
import { reviewFingerprint } from './fingerprint'
import { reviewFindings } from './findings'
import { restoreComments } from './kept-comments'
import { buildReviewReport, reviewReportCsv } from './report'
import { readReviewWorkflow, roundBlockers, type ReviewRound, STANDARD_CHECKS, taskParagraph } from './review-workflow'

/**
 * Must not be reset between documents: the fingerprint test proves something only because its two
 * documents have different ids.
 */
let count = 0
const paragraph = (...content: (string | InlineNode)[]): ParagraphBlock => ({
  id: `p${++count}`,
  type: 'paragraph',
  format: {},
  children: content.map((one) =>
    typeof one === 'string' ? { id: `n${++count}`, type: 'text', text: one, format: {} } : one,
  ),
})
/**
 * Sections, styles and the rest come from the blank document; only the blocks are replaced.
 */
const documentOf = (...blocks: (string | ParagraphBlock)[]): WordDocument => ({
  ...createBlankDocument('a'),
  blocks: blocks.map((block) => (typeof block === 'string' ? paragraph(block) : block)),
})
/**
 * The name is read from the instruction, not from `fieldType`, so the text has to look like a real
 * field, with its leading space, quotes and switch.
 */
const reference = (name: string): InlineNode =>
  ({ id: `f${++count}`, type: 'field', fieldType: 'REF', instruction: ` REF "${name}" \\h`, children: [] }) as never
/**
 * Empty rules find nothing, so each case below switches on just the one it is about. References
 * need no rule and are checked in every case.
 */
const rules = { placeholders: '', terminology: '', units: '', allowedAbbreviations: '', values: '' }

// The cases also hold what must not be found: eMail, because terms are compared with their case,
// though placeholders aren't; SOLAS, because it stands in brackets once; and the reference to a
// bookmark that only comes in the next paragraph. 2300 must not pass for 230.
test.each([
  ['placeholders', { placeholders: 'xxx, TODO' }, documentOf('A todo here'), ['TODO: placeholder']],
  ['terminology', { terminology: 'e-mail | email | E-Mail' }, documentOf('An email, an eMail'), ['email: e-mail']],
  [
    'abbreviations',
    { allowedAbbreviations: 'ISO' },
    documentOf('The IMO of ISO', 'The SOLAS convention (SOLAS)'),
    ['IMO: checkDefinition'],
  ],
  [
    'values',
    { values: 'Voltage | 230 | V\nWeight | 4' },
    documentOf('Voltage 2300 V', 'Voltage 230 V'),
    ['Voltage 2300 V: Voltage: 230 V', 'Weight: labelMissing'],
  ],
  [
    'references',
    {},
    documentOf(
      paragraph(reference('here'), reference('not here')),
      paragraph({ id: 'b', type: 'bookmark', name: 'here', children: [] } as never),
    ),
    ['not here: referenceMissing'],
  ],
])('rules find %s', (_, own, document, expected) => {
  // Compares the whole list in its order, so a stray finding from another rule fails the case too.
  expect(reviewFindings(document, { ...rules, ...own }).map(({ text, message }) => `${text}: ${message}`)).toEqual(
    expected,
  )
})

test('a fingerprint tells what is said, not how its parts are named', () => {
  const fingerprint = (text: string) => reviewFingerprint(documentOf(text))
  expect(fingerprint('One')).toBe(fingerprint('One'))
  expect(fingerprint('One')).not.toBe(fingerprint('Two'))
})

test('a round waits for everything that is open', () => {
  const decided = { evidence: 'page 3', reason: 'read', updatedBy: 'Ann', updatedAt: '' }
  // Everything here is settled except the task: confirmed is not yet closed. Its target is a
  // paragraph that doesn't exist, which by itself must not hold the round up.
  const round: ReviewRound = {
    id: 'r',
    name: 'One',
    owner: 'Ann',
    createdAt: '',
    tasks: [{ ...decided, id: 't', label: '', owner: 'Bo', target: 'paragraph:gone', status: 'confirmed' }],
    checks: STANDARD_CHECKS.map((id) => ({ ...decided, id, label: '', status: 'passed' })),
  }
  const document = documentOf('Text')
  expect(roundBlockers(document, round)).toEqual(['openTasks'])
  expect(roundBlockers(document, { ...round, tasks: [{ ...round.tasks[0]!, status: 'closed' }] })).toEqual([])
  const open = { ...document, comments: [{ id: 'c', author: 'Bo', text: 'Why?' }] }
  // A comment without a `resolved` flag counts as open, and a round without any checks counts as
  // unchecked, not as done.
  expect(roundBlockers(open, { ...round, tasks: [], checks: [] })).toEqual(['openComments', 'openChecks'])
})

test('a task finds its paragraph after the file has counted the paragraphs anew', () => {
  const document = documentOf('New', 'Old', 'Other')
  const [first, second, last] = document.blocks as ParagraphBlock[]
  const named = { ...last!, sourceParaId: '1F' }
  // The id given is mostly that of the wrong paragraph, as after a renumbering. The expectations
  // below fix the order of trust: `paraId` before text, text before id, and nothing when none of
  // them fits.
  const placeOf = (id: string, paragraph: object) =>
    taskParagraph({ ...document, blocks: [first!, second!, named] }, { target: `paragraph:${id}`, paragraph } as never)
  expect(placeOf(first!.id, { text: 'Old' })).toBe(second)
  expect(placeOf(first!.id, { text: 'Old', paraId: '1F' })).toBe(named)
  // No paragraph has this text any more, so the id decides: the paragraph was rewritten in place.
  expect(placeOf(first!.id, { text: 'Written anew' })).toBe(first)
  expect(placeOf('gone', { text: 'Gone' })).toBeUndefined()
})

test('a report holds no formulas, and a broken record is no empty one', () => {
  const comments = [{ id: 'c', author: 'Bo', text: '=1+1 "quoted"' }]
  const csv = reviewReportCsv(buildReviewReport({ ...documentOf('Text'), comments }, new Map()), (id) => `${id} B.`)
  expect(csv.split('\r\n')[1]).toContain(`"Bo B."`)
  expect(csv).toContain(`"'=1+1 ""quoted"""`)
  // The record is valid JSON but lacks its rounds. Reading it as empty would hide that decisions
  // were lost.
  expect(() => readReviewWorkflow({ documentProperties: { 'quarnel.reviewWorkflow': '{"version":1}' } })).toThrow(
    'Invalid review workflow data',
  )
})

test('a copy that lacks a text, a reply or a decision is not handed on', () => {
  const reply = { id: 'r', author: 'Ben', text: 'Yes,\nit does' }
  const comment = { id: 'c', author: 'Ada', text: 'Does it  hold?', replies: [reply] }
  const document: WordDocument = { ...documentOf('One', 'Two'), comments: [comment] }
  // Differs from the document only in ways a writer may cause: another comment id, one space for
  // two, and a space for a line break.
  const written = {
    ...document,
    comments: [{ ...comment, id: 'x', text: 'Does it hold?', replies: [{ ...reply, text: 'Yes, it does' }] }],
  }
  expect(hasCopyLoss(written, document)).toBe(false)
  const revisions = [{ id: 'v', type: 'insert', status: 'pending' }] as never
  // Each copy has a single defect: a missing paragraph, a missing reply, or a pending change that
  // the document doesn't have.
  for (const loss of [{ blocks: document.blocks.slice(1) }, { comments: [{ ...comment, replies: [] }] }, { revisions }])
    expect(hasCopyLoss({ ...written, ...loss }, document)).toBe(true)
})

test('comments on text whose deletion is accepted stand where it was, in what is left', async () => {
  const blocks = ['First', 'Second clause', 'Third'].map((text, index) => createParagraph(`p${index + 1}`, text))
  const copy = createWordEditorController({ document: { ...createBlankDocument('Test'), blocks } })
  await copy.ready()
  const range = (blockId: string, start: number, end: number) => ({
    anchor: { blockId, offset: start },
    focus: { blockId, offset: end },
  })
  // Tracking has to be on before the next transaction, so that its deletions become changes that
  // can be accepted.
  copy.transact([
    { type: 'comment.add', range: range('p2', 7, 13), text: 'Why go?' },
    { type: 'comment.add', range: range('p3', 0, 5), text: 'And this?' },
    { type: 'comment.add', range: range('p1', 0, 5), text: 'Stays' },
    { type: 'tracking.set', enabled: true },
  ])
  // Takes the space before "clause" as well, which leaves "Second" with 6 characters. The third
  // paragraph goes entirely.
  copy.transact([
    { type: 'text.delete', range: range('p2', 6, 13) },
    { type: 'paragraph.delete', blockIds: ['p3'] },
  ])
  // Taken between deletion and acceptance: the deleted text and its anchors are still there, and
  // `restoreComments` needs them to find the old places.
  const before = copy.getDocument()
  copy.execute({ type: 'revision.accept' })
  copy.execute(restoreComments(before.comments, before, copy.getDocument())!)

  const reopened = createWordEditorController()
  const { document } = await reopened.loadView(await copy.preview())
  const anchors = collectCommentAnchors(document.blocks)
  // Paragraphs are compared by position, since reading the file may give them other ids.
  const places = document.comments.map(({ id, text }) => {
    const { anchor, focus } = anchors.get(id)!.range
    return [text, document.blocks.findIndex((block) => block.id === anchor.blockId), anchor.offset, focus.offset]
  })
  // "Why go?" began at offset 7 and is held to 6, the end of what is left. The paragraph of "And
  // this?" is gone, so it moves to the nearest one, the second, and keeps offset 0. "Stays" keeps
  // its full range.
  expect(places).toEqual([
    ['Why go?', 1, 6, 6],
    ['And this?', 1, 0, 0],
    ['Stays', 0, 0, 5],
  ])
  // With all comments back there is nothing to do, so a second run adds no second mark.
  expect(restoreComments(before.comments, before, copy.getDocument())).toBeUndefined()
})
