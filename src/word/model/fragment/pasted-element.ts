/*
 * Turns an element drawn on a canvas into the form that a document keeps. For a shape,
 * pastedElement moves text into paragraphs and an outline into path commands; a dash pattern
 * becomes strokeDash for other kinds too. Text already in textBlocks and an outline already in
 * customGeometry are taken over as they are. Defaults that the canvas leaves unsaid, such as
 * centered text, are written out.
 */
import {
  type CustomGeometryCommand,
  customGeometryOf,
  type DrawingElement,
  type DrawingTextFormat,
  type DrawingTextRun,
} from '@/graphics/shapes'
import { mathAstTextFallback, renderMathAstMathMl } from '@/text/equations'
import { beginsRightToLeft } from '@/text/scripts'
import type { ParagraphBlock } from '../records/block'
import type { CustomGeometry, PathCommand, WordDrawingElement } from '../records/drawing'
import type { ParagraphFormat, TextFormat } from '../records/format'
import type { InlineNode } from '../records/inline'
import { inlinePlainText } from '../text/text'

/** Paragraphs stand as close as where they come from, whatever the document's own do. */
const CLOSE: ParagraphFormat = { spaceBeforePt: 0, spaceAfterPt: 0 }

const isDrawn = (line: DrawingTextFormat['underline']) => line !== undefined && line !== false && line !== 'none'

/**
 * Underline and strikethrough are taken out and put back only when drawn, so false or 'none'
 * leaves no key. A size of 10.7 becomes 10.5, and 0.7, which would become 0.5, is raised to 1.
 */
function textFormatOf(given: DrawingTextFormat): TextFormat {
  const { underline, strikethrough, overline: _line, opacity: _opacity, ...format } = given
  const { fontSizePt } = format
  return {
    ...format,
    // Files know half points only, and a text that is larger in them wouldn't fit its shape any more.
    ...(fontSizePt && { fontSizePt: Math.max(1, Math.floor(fontSizePt * 2) / 2) }),
    ...(isDrawn(underline) && { underline: underline === 'double' ? 'double' : 'single' }),
    ...(isDrawn(strikethrough) && { strikethrough: true }),
  }
}

/** The text of a canvas element, with the formats of its parts. */
function textBlocksOf(element: Partial<DrawingElement> & { readonly id: string }): ParagraphBlock[] {
  const { id, text = '', textRuns = [], textFormat = {}, textAlignment = 'center', lineSpacing = 1 } = element
  // One line is there from the start, so the last line can be read without a check, and an empty
  // text still gives one empty paragraph.
  const lines: { alignment: string; parts: InlineNode[] }[] = [{ alignment: textAlignment, parts: [] }]
  for (const run of textRuns.length ? textRuns : [{ text }]) {
    const { format, textAlignment: alignment = textAlignment, hyperlink, equation }: Partial<DrawingTextRun> = run
    const url = hyperlink ?? element.hyperlink
    if (equation) {
      const line = lines.at(-1)!
      const { fontSizePt } = textFormatOf({ ...textFormat, ...format })
      const shown = { mathMl: renderMathAstMathMl(equation), textFallback: mathAstTextFallback(equation) }
      line.parts.push({
        id: `${id}-text-${lines.length}-${line.parts.length + 1}`,
        type: 'math',
        ast: { ...equation, display: false },
        ...shown,
        dirty: true,
        ...(fontSizePt && { fontSizePt }),
      })
      continue
    }
    // The first part continues the current line and each later one opens a new line, so runs can
    // share a line or span several. A break at the end of a run leaves an empty part, which opens
    // a line but adds no node.
    for (const [index, part] of run.text.split('\n').entries()) {
      if (index > 0) lines.push({ alignment, parts: [] })
      const line = lines.at(-1)!
      // Set before empty parts are skipped, so the last run of text to touch a line decides its
      // alignment, even without letters there.
      line.alignment = alignment
      // Numbered by line and place: the second part in the first line of shape a is a-text-1-2.
      const node = `${id}-text-${lines.length}-${line.parts.length + 1}`
      if (!part) continue
      const words: InlineNode = {
        id: node,
        type: 'text',
        text: part,
        format: textFormatOf({ ...textFormat, ...format }),
      }
      line.parts.push(url ? { id: `${node}-link`, type: 'hyperlink', url, children: [words] } : words)
    }
  }
  return lines.map(({ alignment, parts }, index) => ({
    id: `${id}-text-${index + 1}`,
    type: 'paragraph',
    format: {
      ...CLOSE,
      lineSpacing,
      alignment,
      ...(beginsRightToLeft(inlinePlainText(parts)) && { rightToLeft: true }),
    },
    children: parts,
  }))
}

function commandOf(command: CustomGeometryCommand): PathCommand {
  if (command.type === 'close') return ['close']
  if (command.type !== 'cubic') return [command.type === 'move' ? 'move' : 'line', command.x, command.y]
  const { x1, y1, x2, y2, x, y } = command
  return ['cubic', x1, y1, x2, y2, x, y]
}

/**
 * Gives undefined when customGeometryOf finds no outline, and pastedElement then leaves shapeType
 * as it is.
 */
function outlineOf({ geometry }: WordDrawingElement): CustomGeometry | undefined {
  const outline = customGeometryOf(geometry)
  const paths = outline?.paths.map((path) => ({ ...path, commands: path.commands.map(commandOf) }))
  return outline && paths && { width: outline.width, height: outline.height, paths }
}

/** What another editor's canvas draws, as documents have it: what stands there unsaid is said. */
export function pastedElement(given: WordDrawingElement): WordDrawingElement {
  // Links and the distance of lines stand in the text here.
  const {
    hyperlink: _,
    lineSpacing: _lines,
    ...element
  } = given as WordDrawingElement & Pick<DrawingElement, 'hyperlink' | 'lineSpacing'>
  const { dashPattern } = element as Pick<DrawingElement, 'dashPattern'>
  // A solid line gets no strokeDash, since spreading false or undefined adds nothing.
  const dash = dashPattern && dashPattern !== 'solid' && { strokeDash: dashPattern }
  if (element.kind !== 'shape') return { ...element, ...dash }
  // Defaults apply to undefined alone, so a customGeometry that is already there wins and
  // outlineOf isn't called.
  const { textBlocks, customGeometry = outlineOf(element), verticalAlignment = 'middle' } = element
  const { geometry: _geometry, textRuns, ...own } = element
  // The paragraphs below are built from given, not element, because the link and the line spacing
  // were taken out of element above and the text still needs them.
  const hasText = element.text || textRuns?.length
  return {
    ...own,
    ...dash,
    // Written out, an outline has no name any more, after which text would keep to the middle of a diamond.
    ...(customGeometry && { customGeometry, shapeType: 'rect' }),
    ...(!textBlocks && hasText && { textBlocks: textBlocksOf(given as DrawingElement), verticalAlignment }),
  }
}
