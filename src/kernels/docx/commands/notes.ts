/*
 * Adds, edits, deletes and converts footnotes and endnotes, and sets the note separators kept in
 * the settings. A note lives in two places tied by one note id: a reference node in the text and
 * an entry in the list of its kind. Adding, deleting and converting deal with both, while editing
 * leaves the reference alone. The two kinds share their functions, with the kind picking the list,
 * the node type and the style. The exported table maps command names to these functions, which
 * change the given edit in place.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  type CommandControls,
  type CommandLists,
  controlIdsIn,
  type InlineNode,
  linePropertiesOf,
  type NoteSeparators,
  type RichTextParagraph,
  walkInlineNodes,
  type WordNote,
  type WordPosition,
} from '@/word/model'
import { bringControls, bringLists } from '../edit/brought-controls'
import type { DocumentEdit } from '../edit/document-edit'
import { styleNamed } from '../edit/generated-list'
import { deleteNode, findNode, replaceNode } from '../edit/inline-nodes'
import { richTextOf } from '../read/rich-text'
import { authorOfEmptyLine, changeRuns, changesOfLine, finalText, pairLines, withTrackedEnds } from '../track/runs'
import { bodyOf, richTextBlocks } from '../write/rich-text'
import { type Content, contentOf } from './comments'
import type { CommandFamily } from './family'
import { keepLinkStyle } from './links'

type Kind = 'footnote' | 'endnote'

const LISTS = { footnote: 'footnotes', endnote: 'endnotes' } as const

type Reference = Extract<InlineNode, { readonly type: 'footnoteReference' | 'endnoteReference' }>

const noteIdOf = (node: Reference): string => (node.type === 'footnoteReference' ? node.footnoteId : node.endnoteId)

function reference(
  kind: Kind,
  id: string,
  noteId: string,
  more: Pick<Reference, 'format' | 'customMarkFollows'>,
): InlineNode {
  return kind === 'footnote'
    ? { id, type: 'footnoteReference', footnoteId: noteId, ...more }
    : { id, type: 'endnoteReference', endnoteId: noteId, ...more }
}

/**
 * Collects the matches before returning, so callers can delete or replace the nodes in a loop
 * without changing the tree under a running walk.
 */
function referencesTo(edit: DocumentEdit, noteId: string): Reference[] {
  const found: Reference[] = []
  walkInlineNodes(edit.blocks.blocks, (node) => {
    const isReference = node.type === 'footnoteReference' || node.type === 'endnoteReference'
    if (isReference && noteIdOf(node) === noteId) found.push(node)
  })
  return found
}

function noteOf(edit: DocumentEdit, kind: Kind, id: string): WordNote {
  const note = edit.get(LISTS[kind]).find((one) => one.id === id)
  if (!note) throw new KernelFailure('NotFound', `Note ${id} not found.`)
  return note
}

function addNote(
  edit: DocumentEdit,
  kind: Kind,
  at: WordPosition,
  content: Content & CommandControls & CommandLists & { customMark?: string },
): void {
  bringControls(edit, content)
  bringLists(edit, content)
  const { customMark } = content
  const noteId = edit.ids.next('created')
  // Takes a key called format out of the typing format, if there is one, so that it isn't nested
  // in the format of the new nodes. The undefined default lets the key be named here even when the
  // typing format lacks it.
  const { format: _, ...typing } = { format: undefined, ...edit.typingFormat(edit.paragraph(at.blockId), at.offset) }
  const node = reference(kind, edit.ids.next('insert'), noteId, {
    format: { ...typing, superscript: true },
    ...(customMark !== undefined && { customMarkFollows: true }),
  })
  // The reference only carries a flag that a custom mark follows. The mark itself is ordinary
  // superscript text placed right behind it, and it's repeated on the list entry as customMark.
  const mark = customMark === undefined ? [] : edit.textNodes(customMark, { ...typing, superscript: true })
  edit.insertInlines(at, [node, ...mark])
  edit.affected.add(noteId)
  const { text, body } = contentOf(content)
  const styleId = textStyle(edit, kind)
  edit.set(LISTS[kind], [
    ...edit.get(LISTS[kind]),
    {
      id: noteId,
      text,
      body: body.map((line) => ({ styleId, ...line })),
      ...(customMark !== undefined && { customMark }),
      labelSeparator: 'space',
    },
  ])
}

/** That of the notes of a kind. */
const textStyle = (edit: DocumentEdit, kind: Kind): string =>
  styleNamed(edit, `${kind} text`, {
    textFormat: { fontSizePt: 10 },
    paragraphFormat: { spaceAfterPt: 0, lineSpacing: 1 },
  })

const changesOf = ({ body = [] }: WordNote): string[] =>
  body.flatMap(({ runs, changes }) => changesOfLine(runs, changes))

/** Tracked changes in the note stay, and the edit becomes one of them while changes are tracked. */
function editNote(edit: DocumentEdit, kind: Kind, id: string, content: Content & CommandControls & CommandLists): void {
  bringControls(edit, content)
  bringLists(edit, content)
  const note = noteOf(edit, kind, id)
  // Stays undefined while changes aren't tracked, and that absence is what makes the steps below
  // rewrite without an author.
  const by = edit.isTracked ? edit.changeAuthorIn({ note: { kind, noteId: id } }) : undefined
  const { body: given } = contentOf(content)
  const known = bodyOf(note)
  /** Other words alone leave the paragraphs as they look, and the pictures in them. */
  const lookOf = ({ format, ...line }: RichTextParagraph) =>
    content.body ? {} : { ...(format && { format }), ...linePropertiesOf(line) }
  const textOf = ({ runs }: RichTextParagraph) => finalText(runs)
  const namesCells = given.some(({ cells }) => cells)
  // A pair without a before is a new paragraph, one without an after is a deleted one. Pairing
  // compares the final text, so words already struck by a tracked deletion don't count.
  const rewritten = pairLines(known, given, textOf).map(([before, after], index, pairs) => {
    const author = before && textOf(before) === '' ? authorOfEmptyLine(by, pairs[index - 1]?.[0]) : by
    // Plain words can't name the pictures, so the old objects without text are put behind the new
    // runs. Otherwise the comparison in changeRuns would take them for deleted.
    const objects = content.body ? [] : (before?.runs ?? []).filter(({ type, text }) => type === 'object' && !text)
    const runs = changeRuns(before?.runs ?? [], [...(after?.runs ?? []), ...objects], author)
    const changes = before?.changes && { changes: before.changes }
    // Whoever writes paragraphs alone leaves the tables round them; new ones go on with the one above.
    const like = before ?? pairs.slice(0, index).findLast(([one]) => one)?.[0]
    // As soon as one given paragraph names cells, each given paragraph goes by its own, even if it
    // has none. Otherwise the old cells stay.
    const cells = namesCells && after ? after.cells : like?.cells
    const { cells: _, ...own } = after ?? before!
    // Later spreads win: what the paragraph itself states beats the inherited look, and the merged
    // runs replace those in own. A new paragraph inherits the look of the last known one, so known
    // must not be empty when only words are given.
    const line = { ...lookOf(before ?? known.at(-1)!), ...own, ...(cells && { cells }), ...changes, runs }
    return { line, ...(!before && { change: 'insert' as const }), ...(!after && { change: 'delete' as const }) }
  })
  const place = { note: { kind, noteId: id }, paragraphMark: true }
  const body = withTrackedEnds(rewritten, by && edit.changeAuthorIn(place), ({ runs }) => runs.length === 0)
  // The rich text is derived from the finished body, so the two forms of the note agree.
  const next = { ...note, text: richTextOf(body), body }
  edit.affected.add(id)
  keepLinkStyle(edit, richTextBlocks(body, id))
  edit.set(
    LISTS[kind],
    edit.get(LISTS[kind]).map((one) => (one === note ? next : one)),
  )
  const controls = controlIdsIn(body)
  // Compares the ids in the old and new bodies, so only controls that left with this edit are
  // dropped. The revisions below are handled the same way.
  edit.dropControls([...controlIdsIn(note.body ?? [])].filter((one) => !controls.has(one)))
  const left = new Set(changesOf(next))
  edit.dropRevisions(new Set(changesOf(note).filter((one) => !left.has(one))))
}

/** The note goes with its last reference; a tracked deletion leaves both until it's accepted. */
function deleteNote(edit: DocumentEdit, kind: Kind, id: string): void {
  noteOf(edit, kind, id)
  edit.affected.add(id)
  const type = `${kind}Reference` as const
  // Each node is looked up again by id, since the deletion before it may have changed the tree
  // around it.
  for (const node of referencesTo(edit, id)) deleteNode(edit, findNode(edit, node.id, 'Reference', type))
  // References that are still found mean the deletion was only tracked, so the list entry must
  // stay for them to point to.
  if (referencesTo(edit, id).length > 0) return
  edit.set(
    LISTS[kind],
    edit.get(LISTS[kind]).filter((note) => note.id !== id),
  )
}

export const noteCommands = {
  'footnote.add': (edit, { at, ...content }) => addNote(edit, 'footnote', at, content),
  'endnote.add': (edit, { at, ...content }) => addNote(edit, 'endnote', at, content),
  'footnote.edit': (edit, { footnoteId, ...content }) => editNote(edit, 'footnote', footnoteId, content),
  'endnote.edit': (edit, { endnoteId, ...content }) => editNote(edit, 'endnote', endnoteId, content),
  'footnote.delete': (edit, { footnoteId }) => deleteNote(edit, 'footnote', footnoteId),
  'endnote.delete': (edit, { endnoteId }) => deleteNote(edit, 'endnote', endnoteId),

  'note.convert'(edit, { noteId, to }) {
    // Turned off before anything changes, so the swap of references isn't recorded as a deletion
    // and an insertion.
    edit.isTracked = false
    const from = to === 'footnote' ? 'endnote' : 'footnote'
    const note = noteOf(edit, from, noteId)
    for (const node of referencesTo(edit, noteId)) {
      const { id, format, customMarkFollows } = node
      const more = { ...(format && { format }), ...(customMarkFollows && { customMarkFollows }) }
      const found = findNode(edit, id, 'Reference', 'footnoteReference', 'endnoteReference')
      // Node id and note id both stay the same; only the type and the field holding the note id
      // change.
      replaceNode(edit, found, [reference(to, id, noteId, more)])
    }
    edit.set(
      LISTS[from],
      edit.get(LISTS[from]).filter((one) => one !== note),
    )
    // Only paragraphs in the usual text style of the old kind switch to that of the new one; other
    // styles stay. If the document has no such style, the check for undefined below keeps
    // paragraphs without a style from matching it.
    const usual = edit.get('styles').find(({ name }) => name.toLowerCase() === `${from} text`)?.id
    const body = note.body?.map((line) =>
      usual !== undefined && line.styleId === usual ? { ...line, styleId: textStyle(edit, to) } : line,
    )
    edit.set(LISTS[to], [...edit.get(LISTS[to]), { ...note, ...(body && { body }) }])
  },

  'note.separator.set'(edit, { kind, part, content }) {
    edit.isTracked = false
    const key = kind === 'footnote' ? 'footnoteSeparators' : 'endnoteSeparators'
    const { [key]: known, ...settings } = edit.get('settings')
    // Takes out the old part first, so leaving out content removes it. When the last part goes,
    // the whole key is left out of the settings instead of staying as an empty object.
    const { [part]: _, ...others }: NoteSeparators = known ?? {}
    const next = { ...others, ...(content && { [part]: content }) }
    edit.set('settings', { ...settings, ...(Object.keys(next).length > 0 && { [key]: next }) })
    edit.affected.add(edit.document.id)
  },
} satisfies CommandFamily
