/*
 * Declares the commands that insert, delete, format and replace text, and those that bring in
 * fragments or whole documents. Besides plain data, several rows carry the functions `fills` and
 * `rewords`, which work out from the payload alone which blocks are concerned. Insertions of text
 * answer with the block of their position, and commands on a range with what `endsOf` gives for
 * it. Commands that change only the look of text have `fills` without `rewords`.
 */
import type { ContentControl } from '../records/annotation'
import type { ClipboardFragment } from '../fragment'
import type { WordDocument } from '../records/document'
import type { TextFormat } from '../records/format'
import type { TextRange } from '../records/position'
import {
  endsOf,
  type CommandMedia,
  type NativePosition,
  type Optional,
  type Patch,
  type Place,
  type RichInsertParagraph,
} from './fields'
import { command } from './row'

/** Text, and whole pieces of documents. */
export const textCommands = {
  'paragraph.assignParaIds': command<{
    readonly rules?: unknown
    /**
     * This and `paraIds` are separate lists; the type does not force them to be equally long.
     */
    readonly previousBlockIds: readonly string[]
    readonly paraIds: readonly string[]
  }>()({
    aims: 'word-document',
    fields: 'rules previousBlockIds paraIds',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
    advertised: false,
  }),
  'text.insert': command<
    Place & {
      readonly text: string
      /** A comment whose words end there: the text belongs to them. */
      readonly commentId?: string
      /** A link of whose words it replaces some. */
      readonly linkId?: string
    }
  >()({
    aims: 'word-text-range',
    fields: 'at text commentId linkId',
    writes: 'text',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
    // For a position in block 'p1' this gives ['p1'], whatever the text is, even an empty one.
    fills: ({ at }) => [at.blockId],
    rewords: ({ at }) => [at.blockId],
  }),
  'text.insertRich': command<
    Place & {
      /**
       * In the paths under `writes`, `[]` stands for the elements of a list, so
       * `paragraphs[].runs[].text` covers the text of the runs in these paragraphs.
       */
      readonly paragraphs: readonly RichInsertParagraph[]
      readonly keepLeadingNumber?: boolean
    }
  >()({
    aims: 'word-text-range',
    fields: 'at paragraphs keepLeadingNumber',
    writes:
      'paragraphs[].runs[].text paragraphs[].runs[].format.{text} paragraphs[].format.{paragraph} paragraphs[].styleId',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    fills: ({ at }) => [at.blockId],
    // Same answer as for plain text: the block at the position, however many paragraphs are
    // inserted.
    rewords: ({ at }) => [at.blockId],
  }),
  'fragment.insert': command<Place & CommandMedia & { readonly fragment: ClipboardFragment }>()({
    aims: 'word-document-insertion',
    fields: 'mediaAssets at fragment',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    advertised: false,
    copies: true,
  }),
  'document.insert': command<
    Optional<Place> &
      CommandMedia &
      NativePosition & {
        /**
         * The content can come as a document or as the ID of an asset. Both are optional, so the
         * type also admits both at once or neither.
         */
        readonly document?: WordDocument
        readonly documentAssetId?: string
        /**
         * The five picked properties match the `contentControl` paths under `writes`, where the
         * binding is spelt as a family. Picking another one means adding its path there too.
         */
        readonly contentControl?: Pick<ContentControl, 'id' | 'tag' | 'title' | 'binding' | 'lock'>
        readonly separateTables?: boolean
        readonly tablePlacement?: string
        readonly trailingSeed?: unknown
      }
  >()({
    aims: 'word-document-insertion',
    fields:
      'at document documentAssetId contentControl mediaAssets nativePosition separateTables tablePlacement trailingSeed',
    writes:
      'position separateTables tablePlacement trailingSeed $operation contentControl.id contentControl.tag contentControl.title contentControl.binding.{binding} contentControl.lock',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    advertised: false,
    copies: true,
  }),
  'text.delete': command<{
    readonly range: TextRange
    readonly allowParagraphMerge?: boolean
    /** Comment anchors, controls and the like in the range that go along to where the text goes. Others stay, emptied. */
    readonly carriedNodeIds?: readonly string[]
  }>()({
    aims: 'word-text-range',
    fields: 'range allowParagraphMerge carriedNodeIds',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
    // Depends on the range alone; neither `allowParagraphMerge` nor `carriedNodeIds` alters the
    // answer.
    fills: ({ range }) => endsOf(range),
    rewords: ({ range }) => endsOf(range),
  }),
  'text.format': command<{ readonly range: TextRange; readonly format: Patch<TextFormat> }>()({
    aims: 'word-text-range',
    fields: 'range format',
    writes: 'format.{text}',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    // No `rewords` goes with it, since a format leaves the characters as they are.
    fills: ({ range }) => endsOf(range),
  }),
  'text.clearFormatting': command<{ readonly range: TextRange }>()({
    aims: 'word-text-range',
    fields: 'range',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
    fills: ({ range }) => endsOf(range),
  }),
  'text.transformCase': command<{
    readonly range: TextRange
    readonly transform: 'upper' | 'lower' | 'title' | 'toggle'
  }>()({
    aims: 'word-text-range',
    fields: 'range transform',
    writes: 'transform',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    fills: ({ range }) => endsOf(range),
    // A change of case does replace characters, so this command has `rewords`, unlike the two
    // format commands above.
    rewords: ({ range }) => endsOf(range),
  }),
  'text.replaceAll': command<{
    /**
     * What is searched for is no write; `replacement` and the options are.
     */
    readonly query: string
    readonly replacement: string
    readonly options?: { readonly matchCase?: boolean; readonly wholeWord?: boolean; readonly useRegExp?: boolean }
    /**
     * Part of the payload, and not the `scope` of a row that schema.ts reads and takes as
     * 'document' by default. The payload names no position or range from which blocks could be
     * worked out, so the row has neither `fills` nor `rewords`; its reach is 'far'.
     */
    readonly scope?: unknown
  }>()({
    aims: 'word-text-range',
    fields: 'query replacement options scope',
    writes: 'replacement options.{replaceOptions} $operation',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
  }),
}
