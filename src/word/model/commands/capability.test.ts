/*
 * Checks which capabilities a command resolves to, and which commands and declared intents are
 * refused. `resolveWriteCapabilities` is fed commands cast from plain objects, so that malformed
 * ones can be tried; `assertSemanticWriteIntent` gets intents whose ids are written by hand. The
 * audit of the registry is checked beside them.
 */
import { describe, expect, it } from 'vitest'
import { resolveWriteCapabilities } from './capability'
import type { DocxCommand } from './command'
import {
  assertSemanticWriteIntent,
  auditCommandRegistry,
  getWriteCapability,
  legacyAdvertisedCommandTypes,
} from './host-contract'
import { WORD_EDITOR_CURRENT_UI_COMMAND_TYPES, WORD_EDITOR_PUBLIC_COMMAND_TYPES } from './schema'

const at = { blockId: 'p', offset: 0 }
/**
 * Cuts the type off at the first colon: `text.insert:text` gives `text`.
 */
const idsOf = (command: object) =>
  resolveWriteCapabilities(command as DocxCommand).capabilityIds.map((id) => id.slice(id.indexOf(':') + 1))

it('holds the whole vocabulary', () => {
  const all: readonly string[] = WORD_EDITOR_PUBLIC_COMMAND_TYPES
  expect(all).toEqual(
    expect.arrayContaining([...WORD_EDITOR_CURRENT_UI_COMMAND_TYPES, ...legacyAdvertisedCommandTypes]),
  )
  expect(auditCommandRegistry()).toMatchObject({ commandCount: all.length, strictReady: false })
  // The message must name eight entries, each followed by a comma, and then cut the list short
  // with an ellipsis.
  expect(() => auditCommandRegistry({ strict: true })).toThrow(/remain uncertified \((?:[^,]+, ){8}…\)/)
})

// Order counts in the expected lists: `toEqual` compares them item by item, and the ids come in
// the order of the type's `writes`.
it.each<[string, object, string[]]>([
  ['an operation without payload', { type: 'history.undo' }, ['$operation']],
  [
    'null and empty values, not absent ones',
    { type: 'comment.edit', commentId: 'c', text: '', body: undefined },
    ['text'],
  ],
  [
    'fields inside lists',
    { type: 'text.insertRich', at, paragraphs: [{ runs: [] }, { runs: [{ text: 'a', format: { bold: null } }] }] },
    ['paragraphs[].runs[].text', 'paragraphs[].runs[].format.bold'],
  ],
  ['another kind of chart', { type: 'drawing.chart.update', drawingId: 'd', patch: { kind: 'bar' } }, ['patch.kind']],
  ['a native position', { type: 'paragraph.insert', nativePosition: true }, ['position', '$operation']],
  [
    'kinds of equation edits',
    { type: 'math.edit', mathId: 'm', operations: [{ type: 'matrix.insertRow' }] },
    ['operations.matrix.insertRow'],
  ],
])('resolves %s', (_, command, expected) => {
  expect(idsOf(command)).toEqual(expected)
})

describe('refuses', () => {
  const insert = { type: 'text.insert', at, text: 'a' } as const
  const intent = (command: object, ...capabilityIds: string[]) => ({ command: command as DocxCommand, capabilityIds })
  // Each message is only a part of the one thrown, since `toThrow` looks for a string inside it.
  // The `idsOf` cases fail while resolving, the others while a declared intent is checked.
  it.each<[string, () => void]>([
    ['Unknown DOCX command type: x.', () => idsOf({ type: 'x' })],
    ['it sets no property to change', () => idsOf({ type: 'text.insertRich', at, paragraphs: [] })],
    ['must declare at least one', () => assertSemanticWriteIntent(intent(insert))],
    ['Unknown DOCX write capability: a:b', () => assertSemanticWriteIntent(intent(insert, 'a:b'))],
    ['cannot dispatch command x', () => assertSemanticWriteIntent(intent({ type: 'x' }, 'text.insert:text'))],
    [
      'must declare exactly text.insert:text',
      () => assertSemanticWriteIntent(intent(insert, 'text.insert:text', 'text.insert:text')),
    ],
    [
      'not exact-source certified: text.insert:text',
      () => assertSemanticWriteIntent(intent(insert, 'text.insert:text'), { requireReleased: true }),
    ],
  ])('%s', (message, act) => {
    expect(act).toThrow(message)
  })

  it('nothing that is declared exactly, in any order', () => {
    const command = { type: 'contentControl.update', id: 'c', tag: 'a', title: 'b' }
    // The reverse of the order in which the row of `contentControl.update` lists tag and title;
    // the call passes by not throwing.
    const ids = ['contentControl.update:title', 'contentControl.update:tag']
    assertSemanticWriteIntent(intent(command, ...ids), { requireExactSourceCertification: true })
    expect(getWriteCapability('table.insert:trailingSeed')).toMatchObject({ apiExposure: 'internal', release: 'debt' })
  })
})
