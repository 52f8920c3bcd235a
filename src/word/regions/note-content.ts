/*
 * Turns a note's record into a document that can be edited, and such a document back into the
 * record's paragraphs. On the way in, `noteDocument` takes the paragraphs from the layout, drops
 * the reference mark, and borrows styles, lists and theme from the owner. On the way back,
 * `noteBody` walks the blocks and `runsOf` flattens nested inline nodes into a flat list of runs.
 * What wraps a text, such as a link or a bookmark, becomes a property of each run within it.
 */
import {
  childrenOf,
  controlsOfLines,
  controlsRound,
  createBlankDocument,
  hasPhoneticGuide,
  inLine,
  inlineText,
  type InlineNode,
  isBesideText,
  isDeletion,
  linePropertiesOf,
  linesOfTable,
  type ParagraphBlock,
  type RichTextParagraph,
  type RichTextRun,
  runFormatOf,
  withTablesOfLines,
  type WordBlock,
  type WordDocument,
  type WordNote,
} from '@/word/model'
import { noteParagraphs } from '@/word/layout'

const MARKS: readonly string[] = ['footnoteReference', 'endnoteReference']

/** A note's text as a document of its own, without the mark that stands before it. Its paragraphs are named after `name`. */
export function noteDocument(
  note: WordNote,
  kind: 'footnote' | 'endnote',
  owner: WordDocument,
  widthPx: number,
  name: string = crypto.randomUUID(),
): WordDocument {
  // A note without a body still gets the paragraphs that `noteParagraphs` makes of it, but brings
  // no tables or controls.
  const lines = note.body ?? []
  const paragraphs = noteParagraphs({ ...note, customMark: '' }, kind).map((paragraph, index): ParagraphBlock => {
    const children = paragraph.children.filter(({ type }) => !MARKS.includes(type))
    // The ids are set before controls are matched to these paragraphs below. With the default name
    // they differ from call to call, so two notes open at once don't share ids.
    return { ...paragraph, id: `${name}-p${index}`, children }
  })
  const { styles, tableStyles, numberingDefinitions, settings, themeColors, themeFonts } = owner
  // Without margins the text has the whole of `widthPx` to run in.
  const none = { top: 0, right: 0, bottom: 0, left: 0, header: 0, footer: 0 }
  return {
    ...createBlankDocument('note'),
    blocks: withTablesOfLines(lines, paragraphs),
    contentControls: controlsOfLines(lines, paragraphs, owner.contentControls),
    styles,
    tableStyles,
    numberingDefinitions,
    settings,
    ...(themeColors && { themeColors }),
    ...(themeFonts && { themeFonts }),
    sections: [{ id: 'note-section', pageSize: { width: widthPx, height: 20_000 }, pageMargins: none }],
  }
}

/**
 * `more` holds what the nodes around have given so far, and goes down with each call. Comments,
 * bookmarks and controls add up from the outside in: bookmark `b` within bookmark `a` gives `['a',
 * 'b']`. A link or field replaces an outer one of its kind.
 */
function runsOf(nodes: readonly InlineNode[], more: Omit<RichTextRun, 'type' | 'text' | 'format'> = {}): RichTextRun[] {
  return nodes.flatMap((node): RichTextRun[] => {
    switch (node.type) {
      case 'text':
        // Empty text nodes leave no run, which is why an emptied control needs the substitute
        // further down.
        return node.text ? [{ text: node.text, format: runFormatOf(node), ...more }] : []
      case 'tab':
        return [{ text: '\t', ...(node.format && { format: node.format }), ...more }]
      case 'break':
        return [{ text: '\n', ...more }]
      case 'inlinePicture':
      case 'inlineShape':
      case 'inlineDrawing':
        // In notes nothing stands beside the text.
        return [{ type: 'object', text: '', node: isBesideText(node) ? inLine(node) : node, ...more }]
      case 'math':
        return [{ type: 'object', text: node.textFallback, node, ...more }]
      case 'hyperlink': {
        const { url, anchor, tooltip, children } = node
        const hyperlink = { ...(url && { url }), ...(anchor && { anchor }), ...(tooltip && { tooltip }) }
        return runsOf(children, { ...more, hyperlink })
      }
      case 'field':
        return runsOf(node.children, {
          ...more,
          field: { instruction: node.instruction, ...(node.locked && { locked: true }) },
        })
      default: {
        // Tracked changes are found again by whoever takes the text.
        if (isDeletion(node)) return []
        if (node.type === 'commentAnchor') {
          return runsOf(node.children, { ...more, comments: [...(more.comments ?? []), node.commentId] })
        }
        if (node.type === 'bookmark') {
          return runsOf(node.children, { ...more, bookmarks: [...(more.bookmarks ?? []), node.name] })
        }
        // Must come before the general descent into children, which would keep the text and lose
        // its guide.
        if (hasPhoneticGuide(node)) return [{ type: 'object', text: inlineText(node.children), node, ...more }]
        const controlId = node.type === 'inlineGroup' ? node.contentControlId : undefined
        // Any other wrapper without a control's id vanishes, and its children stand in its place.
        // A node without children gives nothing.
        if (controlId === undefined) return runsOf(childrenOf(node) ?? [], more)
        const inside = { ...more, controls: [...(more.controls ?? []), controlId] }
        const runs = runsOf(childrenOf(node) ?? [], inside)
        // A control with nothing in it would vanish from a flat list, so one empty run carries its
        // id.
        return runs.length > 0 ? runs : [{ text: '', ...inside }]
      }
    }
  })
}

/** The paragraphs of a note as its record holds them. */
export function noteBody({ blocks, contentControls }: WordDocument): RichTextParagraph[] {
  // Controls around whole paragraphs are kept apart from the blocks, so they are looked up here by
  // the paragraph's id.
  const around = controlsRound(contentControls)
  const linesOf = (some: readonly WordBlock[]): RichTextParagraph[] =>
    some.flatMap((block) => {
      // `linesOf` is handed on for the blocks within the cells, so they are turned into lines by
      // the same rules.
      if (block.type === 'table') return linesOfTable(block, linesOf)
      if (block.type !== 'paragraph') return []
      const { id, children, format } = block
      const controls = around.get(id)?.map((control) => control.id)
      return [{ runs: runsOf(children), format, ...linePropertiesOf(block), ...(controls && { controls }) }]
    })
  const lines = linesOf(blocks)
  // A text can't end with a table.
  return blocks.at(-1)?.type === 'table' ? [...lines, { runs: [] }] : lines
}
