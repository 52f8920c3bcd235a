/*
 * Translates formatted comments between the paragraphs of the document's model and those of the
 * field in which people write. On the way out formats are reduced to what the field can show; on
 * the way back they are built up as formats of the model. Paragraph formats and styles don't pass
 * through the field, so the way back needs the earlier body to keep them.
 */
import { presetColor } from '@/graphics/colour'
import type { CommentParagraph } from '@/ui/canvas'
import { parseCssColorHex } from '@/word/canvas'
import type { RichTextParagraph, TextFormat, WordComment } from '@/word/model'

type Body = Pick<WordComment, 'text' | 'body'>

/** A comment's formats, where they still belong to its text. */
export function commentBodyToRichText({ body, text }: Body): readonly CommentParagraph[] | undefined {
  // The runs of each paragraph joined, and the paragraphs joined by line breaks, must give exactly
  // the text. Two paragraphs "abc" and "d" fit "abc", a line break and "d"; if the text was
  // changed alone, the formats are given up.
  if (!body || body.map(({ runs }) => runs.map((run) => run.text).join('')).join('\n') !== text) return undefined
  return body.map(({ runs }) => ({
    runs: runs.map(({ text: said, format = {}, hyperlink }) => {
      const { bold, italic, underline, strikethrough, doubleStrikethrough, color, highlight } = format
      return {
        text: said,
        ...(bold && { bold }),
        ...(italic && { italic }),
        ...(underline && underline !== 'none' && { underline: true }),
        ...((strikethrough || doubleStrikethrough) && { strikethrough: true }),
        ...(color && color !== 'auto' && { color: /^[\da-f]{6}$/i.test(color) ? `#${color}` : color }),
        ...(highlight && highlight !== 'none' && { highlight }),
        ...(hyperlink?.url && { href: hyperlink.url }),
      }
    }),
  }))
}

/** Pages write colours in several ways, files as six digits. */
const hex = (color: string | undefined) => color && (parseCssColorHex(color) ?? presetColor(color))

/** Paragraphs keep the formats that they had. */
export function richTextToCommentBody(
  paragraphs: readonly CommentParagraph[],
  previous: readonly RichTextParagraph[] = [],
): readonly RichTextParagraph[] {
  return paragraphs.map(({ runs }, index) => {
    // A paragraph beyond the old ones takes after the last of them: with two before, the third and
    // fourth get the format and style of the second. Without any before, none are set.
    const { format: paragraphFormat, styleId } = previous[index] ?? previous.at(-1) ?? {}
    return {
      runs: runs.map(({ text, bold, italic, underline, strikethrough, color, highlight, href }) => {
        const [ink, marker] = [hex(color), hex(highlight)]
        // Formats that are off leave no key, so a plain run gets no format at all. The text colour
        // is stored without a leading number sign, the highlight with one, and a colour that can't
        // be read is dropped.
        const format: TextFormat = {
          ...(bold && { bold }),
          ...(italic && { italic }),
          ...(underline && { underline: 'single' }),
          ...(strikethrough && { strikethrough }),
          ...(ink && { color: ink }),
          ...(marker && { highlight: `#${marker}` }),
        }
        return {
          text,
          ...(Object.keys(format).length && { format }),
          ...(href && { hyperlink: { url: href } }),
        }
      }),
      ...(paragraphFormat && { format: paragraphFormat }),
      ...(styleId && { styleId }),
    }
  })
}
