/*
 * Turns a document's drawing into one that other editors can take. `portableElement` splits off
 * the fields that only documents have, then puts back what can be said otherwise: outlines as
 * geometry, dashes as one of two patterns, blocks as text runs. `textRunsOf` makes those runs,
 * laying the looks of paragraph and run over those of the box, while one array of counters passes
 * through `markOf` from block to block. Blocks must therefore be handled in their order.
 */
import {
  canvasGeometryOf,
  type DrawingElement,
  type DrawingTextFormat,
  type DrawingTextRun,
  mirroredGeometry,
  presetOutline,
  type TextAlignment,
} from '@/graphics/shapes'
import { portableLink } from '@/graphics/payloads'
import { canvasOutline } from '../canvas-outline'
import { colorCss, contrastingTextColor } from '../looks/colors'
import { resolveParagraphFormats, resolveRunTextFormat } from '../looks/style-cascade'
import type { WordBlock } from '../records/block'
import type { WordDrawingElement } from '../records/drawing'
import type { ParagraphFormat, TextFormat } from '../records/format'
import type { WordStyle } from '../records/style'
import { linkTargetOf } from '../render/html'
import { blockPlainText, inlinePlainText, isEmptyInlines } from '../text/text'
import { withWrittenScripts } from './written-notes'

/**
 * A key is there only when it has something to say. Callers spread the result over other formats,
 * where a key holding undefined would wipe out what the box or paragraph had set.
 */
function textFormatOf(format: TextFormat): DrawingTextFormat {
  const { fontFamily, fontSizePt, bold, italic, underline, strikethrough } = format
  const color = colorCss(format.color)
  return {
    ...(fontFamily && { fontFamily }),
    ...(fontSizePt && { fontSizePt }),
    ...(bold && { bold }),
    ...(italic && { italic }),
    ...(underline && underline !== 'none' && { underline }),
    ...(strikethrough && { strikethrough }),
    ...(color && { color }),
  }
}

/**
 * `rightToLeft` has to be unpacked first, as the default of `alignment` reads it. Values other
 * than center, right and end become left.
 */
const alignmentOf = ({ rightToLeft, alignment = rightToLeft ? 'right' : 'left' }: ParagraphFormat): TextAlignment =>
  alignment === 'center' ? 'center' : alignment === 'right' || alignment === 'end' ? 'right' : 'left'

/**
 * What stands before a paragraph of a list: the marker that its document counts, else the next of `numbers`, which are the
 * last ones of each level.
 */
export function markOf({ listType, listLevel = 0 }: ParagraphFormat, numbers: number[], marker = ''): string {
  // Cutting the array forgets deeper levels, so they start anew: levels 0, 1, 1, 0, 1 give 1., 1.,
  // 2., 2., 1. A paragraph outside lists clears all counts, while a bullet keeps those of its own
  // level and above.
  numbers.length = Math.min(numbers.length, listType ? listLevel + 1 : 0)
  if (!listType) return ''
  if (listType === 'bullet') return `${'    '.repeat(listLevel)}• `
  // Counts even when `marker` is shown instead, so a later item without one goes on from the right
  // place. A level not yet reached has no entry and starts at 1.
  numbers[listLevel] = (numbers[listLevel] ?? 0) + 1
  return `${'    '.repeat(listLevel)}${marker.trim() || `${numbers[listLevel]}.`} `
}

/** What a part of a text doesn't say, it has from the first one elsewhere. */
const PLAIN: DrawingTextFormat = { bold: false, italic: false, underline: 'none' }

/** The text of a box as canvases draw it, each paragraph a line. The marks of lists become letters. */
function textRunsOf(blocks: readonly WordBlock[], styles: readonly WordStyle[], own: DrawingTextFormat) {
  const numbers: number[] = []
  return withWrittenScripts(blocks).flatMap((block, index): DrawingTextRun[] => {
    const start = index > 0 ? '\n' : ''
    // Leaves `numbers` alone, so a list goes on counting behind a table.
    if (block.type !== 'paragraph') return [{ text: start + blockPlainText(block), format: own }]
    const { paragraphFormat, textFormat } = resolveParagraphFormats(styles, block)
    const textAlignment = alignmentOf({ ...paragraphFormat, ...block.format })
    const format = { ...PLAIN, ...own, ...textFormatOf(textFormat) }
    // Runs for empty items too: they show no mark but take a number, so the next item after 1. and
    // an empty one is 3.
    const mark = markOf({ ...paragraphFormat, ...block.format }, numbers, block.numbering?.marker)
    // The line break sits in the mark's run, so an empty paragraph further down still makes a
    // line, while empty runs are filtered out.
    return [
      {
        // Empty items show none.
        text: start + (isEmptyInlines(block.children) ? '' : mark),
        format,
        textAlignment,
      },
      ...block.children.map((node) => ({
        text: inlinePlainText([node]),
        ...(portableLink(linkTargetOf(node)) && { hyperlink: linkTargetOf(node)! }),
        format:
          'format' in node
            ? { ...PLAIN, ...own, ...textFormatOf(resolveRunTextFormat(styles, node.format, textFormat)) }
            : format,
        textAlignment,
      })),
    ].filter(({ text }) => text !== '')
  })
}

/** What only documents have is left out: other editors refuse what they don't know. */
export function portableElement(element: WordDrawingElement, styles: readonly WordStyle[]): WordDrawingElement {
  // What isn't named here passes through in `drawn`, so a new field that only documents know must
  // be added to this list.
  const {
    clientKey: _key,
    sourcePath: _source,
    diagramShapeId: _point,
    textBlocks,
    textChain: _chain,
    __runningFieldTextBlocks: _fields,
    __vmlPlainTextFit: _art,
    textWrap: _wrap,
    textFit: _fit,
    strokeDash,
    shapeAdjustments,
    customGeometry,
    flipH,
    flipV,
    assetId: _asset,
    relationshipId: _relationship,
    partPath: _part,
    ...drawn
  } = element
  const { shapeType, width, height, fill } = drawn
  // Only documents find a colour that can be read on a dark shape.
  const readable = contrastingTextColor(fill)
  // The drawing's own colour comes later and wins over white.
  const textFormat = { ...(readable === '#ffffff' && { color: readable }), ...drawn.textFormat }
  // An unchanged preset is told by its `shapeType` alone; adjusted or flipped ones need their
  // outline drawn.
  const isOwn = shapeAdjustments?.length || (drawn.kind === 'shape' && (flipH || flipV))
  const preset = isOwn && shapeType && presetOutline(shapeType, width, height, shapeAdjustments)
  const geometry = customGeometry ? canvasOutline(customGeometry) : preset && canvasGeometryOf(preset)
  // Dots are looked for first, so a name with both, such as dashDot, becomes dot. Names with
  // neither give no pattern.
  const dashPattern = strokeDash && (/dot/i.test(strokeDash) ? 'dot' : /dash/i.test(strokeDash) ? 'dash' : undefined)
  const textRuns = textBlocks && textRunsOf(textBlocks, styles, textFormat)
  const text = textRuns?.map((run) => run.text).join('')
  // Flips go into the geometry, since `flipH` and `flipV` were split off above. Text that isn't
  // blank guarantees a first run, whose looks then stand for the whole box.
  return {
    ...drawn,
    ...(geometry && { geometry: mirroredGeometry(geometry, { flipH, flipV }) }),
    ...(dashPattern && ({ dashPattern } as Pick<DrawingElement, 'dashPattern'>)),
    ...(text?.trim() && {
      text,
      textRuns,
      textFormat: textRuns![0]!.format,
      textAlignment: textRuns![0]!.textAlignment ?? 'left',
    }),
  }
}
