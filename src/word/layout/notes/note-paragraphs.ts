/*
 * Makes paragraphs out of notes and their separators, so that layout can treat them like body
 * text. A note's runs become inline nodes, its mark goes before the first paragraph's content, and
 * `noteBlocksOf` arranges the result further. Results are kept in weak maps by source object, so
 * asking again gives the same blocks; a note or separator changed in place would keep its old
 * ones.
 */
import {
  controlledNodes,
  fieldOfRun,
  type InlineNode,
  linePropertiesOf,
  type NoteKind,
  type NoteSeparator,
  type NoteSeparators,
  type ParagraphBlock,
  type RichTextParagraph,
  type RichTextRun,
  withTablesOfLines,
  type WordBlock,
  type WordNote,
  type WordSettings,
} from '@/word/model'

/**
 * The kind isn't part of the key, though ids and references depend on it: a note object has to be
 * asked for with the same kind throughout.
 */
const noteBlocks = new WeakMap<WordNote, readonly ParagraphBlock[]>()

/** A note's content as paragraphs that can be measured, cut and drawn like those of the body. */
export function noteParagraphs(note: WordNote, kind: NoteKind): readonly ParagraphBlock[] {
  let paragraphs = noteBlocks.get(note)
  if (!paragraphs) noteBlocks.set(note, (paragraphs = makeParagraphs(note, kind)))
  return paragraphs
}

const arranged = new WeakMap<WordNote, readonly WordBlock[]>()

/** The same paragraphs as they stand there, some of them in tables. */
export function noteBlocksOf(note: WordNote, kind: NoteKind): readonly WordBlock[] {
  let blocks = arranged.get(note)
  if (!blocks) arranged.set(note, (blocks = withTablesOfLines(note.body ?? [], noteParagraphs(note, kind))))
  return blocks
}

function makeParagraphs(note: WordNote, kind: NoteKind): ParagraphBlock[] {
  // Without a body, each line of the plain text becomes a paragraph. An empty text still splits
  // into one entry, so there is a paragraph to carry the mark.
  const body: readonly RichTextParagraph[] = note.body?.length
    ? note.body
    : note.text.split('\n').map((text) => ({ runs: [{ text }] }))
  return body.map((content, index) => {
    const id = `word-layout-${kind}-${note.id}-${index}`
    const { runs, format } = content
    const children = controlledNodes<RichTextRun>(runs, id, (run, at) => inlinesOf(run, `${id}-${at}`))
    const mark = index === 0 ? markOf(note, kind, id) : []
    return {
      id,
      type: 'paragraph',
      children: [...mark, ...children],
      format: { ...format },
      ...linePropertiesOf(content),
    }
  })
}

/** The note's number or its own mark, which may be empty, and what parts it from the text. */
function markOf(note: WordNote, kind: NoteKind, id: string): InlineNode[] {
  // An empty custom mark drops the tab or space too; a missing one leads to an automatic
  // reference.
  if (note.customMark === '') return []
  const mark = referenceOf(note, kind, `${id}-mark`)
  if (note.labelSeparator === 'tab') return [mark, { id: `${id}-separator`, type: 'tab' }]
  return [mark, { id: `${id}-space`, type: 'text', text: ' ', format: {} }]
}

function referenceOf({ id: noteId, customMark }: WordNote, kind: NoteKind, id: string): InlineNode {
  if (customMark !== undefined) return { id, type: 'text', text: customMark, format: { superscript: true } }
  return kind === 'footnote'
    ? { id, type: 'footnoteReference', footnoteId: noteId }
    : { id, type: 'endnoteReference', endnoteId: noteId }
}

function linesOf({ text, format = {} }: RichTextRun, id: string): InlineNode[] {
  // "a\n\nb" gives text, break, break, text. Empty segments add no text node, except where the
  // whole run is empty: its one node keeps the format.
  return text
    .split(/\r?\n/)
    .flatMap((segment, index): InlineNode[] => [
      ...(index > 0 ? [{ id: `${id}-break-${index}`, type: 'break', breakType: 'line' } as const] : []),
      ...(segment || text === ''
        ? [{ id: index > 0 ? `${id}-line-${index}` : id, type: 'text', text: segment, format: { ...format } } as const]
        : []),
    ])
}

function inlinesOf(run: RichTextRun, id: string): InlineNode[] {
  const { field, hyperlink, revision } = run
  let nodes: InlineNode[] = run.type === 'object' ? [run.node] : linesOf(run, id)
  // Wrapped from the inside out: field, hyperlink, revision. Each is handed the nodes made so far,
  // so a tracked change encloses the whole link.
  if (field) nodes = [fieldOfRun(field, `${id}-field`, nodes)]
  if (hyperlink) nodes = [{ ...hyperlink, id: `${id}-link`, type: 'hyperlink', children: nodes }]
  if (!revision) return nodes
  const { id: revisionId, type: changeType, author, date } = revision
  const by = { ...(author !== undefined && { author }), ...(date !== undefined && { date }) }
  return [{ id: `${id}-revision`, type: 'revision', revisionId, changeType, ...by, children: nodes }]
}

export type SeparatorPart = keyof NoteSeparators

/**
 * The inner map is needed because one content can serve several kinds and parts, as `NO_SEPARATOR`
 * does, and their ids differ.
 */
const separatorBlocks = new WeakMap<NoteSeparator, Map<string, readonly ParagraphBlock[]>>()
/**
 * One shared object: a fresh default for each call would never be found in the weak map.
 */
const NO_SEPARATOR: NoteSeparator = {}

/** What stands between the text and its notes. Where a line is drawn, the first paragraph's id ends in "-line". */
export function noteSeparatorParagraphs(
  kind: NoteKind,
  part: SeparatorPart,
  content: NoteSeparator = NO_SEPARATOR,
): readonly ParagraphBlock[] {
  const id = `word-layout-${kind}-${part}`
  let known = separatorBlocks.get(content)
  if (!known) separatorBlocks.set(content, (known = new Map()))
  let paragraphs = known.get(id)
  if (!paragraphs) known.set(id, (paragraphs = makeSeparator(id, part, content)))
  return paragraphs
}

function makeSeparator(id: string, part: SeparatorPart, { line, paragraphs = [] }: NoteSeparator): ParagraphBlock[] {
  const authored = paragraphs.map(({ runs, format, styleId }, index): ParagraphBlock => {
    // Only a default: the paragraph's own format is spread after it and wins.
    const spacing = runs.length > 0 ? { spaceBeforePt: 0, spaceAfterPt: 0 } : {}
    return {
      id: `${id}-${index}`,
      type: 'paragraph',
      children: runs.map((run, at) => ({
        id: `${id}-${index}-${at}`,
        type: 'text',
        text: run.text,
        format: { ...run.format },
      })),
      format: { ...spacing, ...format },
      ...(styleId && { styleId }),
    }
  })
  const drawsLine = part !== 'continuationNotice' && line !== false
  // A notice is just what was authored, perhaps nothing. Elsewhere a missing `line` counts as
  // drawn; with `line` false, authored paragraphs stand alone, and if there are none, an "empty"
  // one stands in.
  if (part === 'continuationNotice' || (!drawsLine && authored.length > 0)) return authored
  const mark: ParagraphBlock = {
    id: `${id}-${drawsLine ? 'line' : 'empty'}`,
    type: 'paragraph',
    children: [{ id: `${id}-mark`, type: 'text', text: '\u200b', format: {} }],
    format: { spaceBeforePt: 0, spaceAfterPt: 0 },
  }
  return [mark, ...authored]
}

export const separatorsOf = (settings: WordSettings | undefined, kind: NoteKind): NoteSeparators =>
  settings?.[`${kind}Separators`] ?? {}
