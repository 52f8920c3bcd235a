import { expect, test } from 'vitest'
import { createBlankDocument, type InlineNode, type ParagraphBlock, type WordDocument } from '@/word/model'
import { hasCopyLoss } from './checked-copy'
import { reviewFingerprint } from './fingerprint'
import { reviewFindings } from './findings'
import { buildReviewReport, reviewReportCsv } from './report'
import { readReviewWorkflow, roundBlockers, type ReviewRound, STANDARD_CHECKS, taskParagraph } from './review-workflow'

let count = 0
const paragraph = (...content: (string | InlineNode)[]): ParagraphBlock => ({
  id: `p${++count}`,
  type: 'paragraph',
  format: {},
  children: content.map((one) =>
    typeof one === 'string' ? { id: `n${++count}`, type: 'text', text: one, format: {} } : one,
  ),
})
const documentOf = (...blocks: (string | ParagraphBlock)[]): WordDocument => ({
  ...createBlankDocument('a'),
  blocks: blocks.map((block) => (typeof block === 'string' ? paragraph(block) : block)),
})
const reference = (name: string): InlineNode =>
  ({ id: `f${++count}`, type: 'field', fieldType: 'REF', instruction: ` REF "${name}" \\h`, children: [] }) as never
const rules = { placeholders: '', terminology: '', units: '', allowedAbbreviations: '', values: '' }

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
  expect(roundBlockers(open, { ...round, tasks: [], checks: [] })).toEqual(['openComments', 'openChecks'])
})

test('a task finds its paragraph after the file has counted the paragraphs anew', () => {
  const document = documentOf('New', 'Old', 'Other')
  const [first, second, last] = document.blocks as ParagraphBlock[]
  const named = { ...last!, sourceParaId: '1F' }
  const placeOf = (id: string, paragraph: object) =>
    taskParagraph({ ...document, blocks: [first!, second!, named] }, { target: `paragraph:${id}`, paragraph } as never)
  expect(placeOf(first!.id, { text: 'Old' })).toBe(second)
  expect(placeOf(first!.id, { text: 'Old', paraId: '1F' })).toBe(named)
  expect(placeOf(first!.id, { text: 'Written anew' })).toBe(first)
  expect(placeOf('gone', { text: 'Gone' })).toBeUndefined()
})

test('a report holds no formulas, and a broken record is no empty one', () => {
  const comments = [{ id: 'c', author: 'Bo', text: '=1+1 "quoted"' }]
  const csv = reviewReportCsv(buildReviewReport({ ...documentOf('Text'), comments }, new Map()), (id) => `${id} B.`)
  expect(csv.split('\r\n')[1]).toContain(`"Bo B."`)
  expect(csv).toContain(`"'=1+1 ""quoted"""`)
  expect(() => readReviewWorkflow({ documentProperties: { 'quarnel.reviewWorkflow': '{"version":1}' } })).toThrow(
    'Invalid review workflow data',
  )
})

test('a copy that lacks a text, a reply or a decision is not handed on', () => {
  const reply = { id: 'r', author: 'Ben', text: 'Yes,\nit does' }
  const comment = { id: 'c', author: 'Ada', text: 'Does it  hold?', replies: [reply] }
  const document: WordDocument = { ...documentOf('One', 'Two'), comments: [comment] }
  const written = {
    ...document,
    comments: [{ ...comment, id: 'x', text: 'Does it hold?', replies: [{ ...reply, text: 'Yes, it does' }] }],
  }
  expect(hasCopyLoss(written, document)).toBe(false)
  const revisions = [{ id: 'v', type: 'insert', status: 'pending' }] as never
  for (const loss of [{ blocks: document.blocks.slice(1) }, { comments: [{ ...comment, replies: [] }] }, { revisions }])
    expect(hasCopyLoss({ ...written, ...loss }, document)).toBe(true)
})
