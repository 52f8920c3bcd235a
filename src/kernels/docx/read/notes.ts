/*
 * Reads the footnotes or endnotes part that belongs to a main part and turns it into notes for the
 * model. `readNotes` walks the children of the part's root, has a `BlockReader` read the content
 * of each, and hands the result to `readSeparator` or `readNote`, depending on the element's type.
 * The context is shared state: reading a note sets its `place`, uses its `contentControls` and
 * adds to its `separatorNumbers`.
 */
import {
  controlsRound,
  type NoteSeparator,
  type NoteSeparators,
  type RichTextParagraph,
  type WordNote,
} from '@/word/model'
import { descendants, parseElement, type XmlElement } from '../xml/element'
import { BlockReader } from './blocks'
import { openPart, pathOf, type ReadContext } from './context'
import { richText, richTextOf } from './rich-text'

export type NoteKind = 'footnote' | 'endnote'

export interface ReadNotes {
  readonly notes: readonly WordNote[]
  readonly separators?: NoteSeparators
}

export function readNotes(context: ReadContext, mainPath: string, kind: NoteKind): ReadNotes {
  const path = context.file.relatedPart(mainPath, `${kind}s`)
  const part = path === undefined ? undefined : openPart(context.file, path)
  if (!part?.source) return { notes: [] }
  const notes: WordNote[] = []
  const separators: Record<string, NoteSeparator> = {}
  // The index counts the children that are skipped too, so the path built from it gives the
  // element's true position in the part.
  for (const [index, element] of parseElement(part.source).children.entries()) {
    if (element.name !== `w:${kind}`) continue
    const type = element.attributes['w:type']
    const id = `word-${kind}-${element.attributes['w:id'] ?? ''}`
    context.place = { note: { kind, noteId: id } }
    // The list of controls is shared beyond this note, so its length is kept here and the later
    // `slice` picks out those that this note's blocks added.
    const before = context.contentControls.length
    const blocks = new BlockReader(context, part).readAll(element.children, pathOf(part.path, index)).finish()
    // Emptied before the next element, so that nothing read afterwards counts as lying in this
    // note.
    context.place = {}
    const body = richText(blocks, controlsRound(context.contentControls.slice(before)))
    if (type === 'separator' || type === 'continuationSeparator' || type === 'continuationNotice') {
      // The id is recorded even when `readSeparator` returns nothing for the plain rule.
      context.separatorNumbers[kind].push(element.attributes['w:id'] ?? '')
      const separator = readSeparator(element, body)
      if (separator) separators[type] = separator
    } else notes.push(readNote(id, body, descendants(element, `w:${kind}Ref`).length > 0))
  }
  return { notes, ...(Object.keys(separators).length > 0 && { separators }) }
}

/** The text that parts the note's number from the note belongs to the number. */
function readNote(id: string, paragraphs: readonly RichTextParagraph[], hasNumber: boolean): WordNote {
  const [start, ...rest] = paragraphs
  // A note that holds the automatic number has no mark of its own, so its first run stays in the
  // text even if it is raised.
  const mark = hasNumber ? undefined : start?.runs[0]
  // A mark of its own stands raised in the place of the number.
  const customMark = mark?.format?.superscript && mark.text.trim() !== '' ? mark.text.trim() : undefined
  const first = customMark === undefined ? start : { ...start!, runs: start!.runs.slice(1) }
  const lead = first?.runs[0]
  // Only one character is taken off: "\tSee" gives the separator 'tab' and the text "See", while a
  // second space or tab stays in the text.
  const gap = /^[ \t]/.exec(lead?.text ?? '')?.[0]
  const runs = gap && lead ? [{ ...lead, text: lead.text.slice(1) }, ...first!.runs.slice(1)] : first?.runs
  const body = first
    ? [{ ...first, runs: runs!.filter((run) => run.text !== '' || run.type || run.field || run.controls) }, ...rest]
    : []
  return {
    id,
    text: richTextOf(body),
    body,
    ...(customMark !== undefined && { customMark }),
    ...(gap && { labelSeparator: gap === '\t' ? 'tab' : 'space' }),
  }
}

/** Nothing for the plain rule that every document begins with. */
function readSeparator(element: XmlElement, body: readonly RichTextParagraph[]): NoteSeparator | undefined {
  // The ending without its first letter matches both `w:separator` and `w:continuationSeparator`,
  // which differ in the case of that letter.
  const hasLine = element.children.some((paragraph) =>
    paragraph.children.some((run) => run.children.some((one) => one.name.endsWith('eparator'))),
  )
  const hasText = body.some((paragraph) => paragraph.runs.some((run) => run.text !== ''))
  if (hasLine && !hasText) return undefined
  // A separator with neither line nor text still gives `{ line: false }`, which keeps it apart
  // from the plain rule.
  return { line: hasLine, ...(hasText && { paragraphs: body }) }
}
