/*
 * Builds the table of commands for paragraphs, styles and breaks, with the payload of each checked
 * against its `fields` string by `command`. All of them can be recorded as tracked changes; moving
 * or copying blocks and changing styles are marked as reaching beyond what they name. A few rows
 * also carry functions that take a concrete command and return paragraph ids, so that a caller can
 * learn which wording changes, or where a form-filler would write, without running the command.
 */
import type { LineHeightRule, ParagraphFormat } from '../records/format'
import type { NumberingDefinition, WordStyle } from '../records/style'
import type { After, NativePosition, Patch, Place } from './fields'
import { command } from './row'

/** Paragraphs, their styles and breaks. */
export const paragraphCommands = {
  'paragraph.insert': command<
    NativePosition & {
      /**
       * The id for the new paragraph, as `names: 'block'` says, not a reference to an existing
       * one.
       */
      readonly id?: string
      /**
       * `after` and `before` are both optional and independent, so the type admits either, both or
       * neither.
       */
      readonly after?: string
      readonly before?: string
      /**
       * Typed `unknown`, so it must be narrowed before anything is read from it; the same goes for
       * `comment`.
       */
      readonly position?: unknown
      readonly text?: string
      readonly outsideContentControl?: boolean
      readonly comment?: unknown
      readonly inheritTypography?: boolean
    }
  >()({
    aims: 'word-paragraph',
    fields: 'id after before position text outsideContentControl comment nativePosition inheritTypography',
    writes: 'position $operation text outsideContentControl comment',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
    names: 'block',
  }),
  'paragraph.split': command<Place>()({
    aims: 'word-paragraph',
    fields: 'at',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
    // Only the paragraph being split can be named, since the payload holds no id for the second
    // half. With `at.blockId` of `p7` the result is `['p7']`.
    rewords: ({ at }) => [at.blockId],
  }),
  'paragraph.merge': command<{ readonly firstBlockId: string; readonly secondBlockId: string }>()({
    aims: 'word-paragraph',
    fields: 'firstBlockId secondBlockId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
    // Both paragraphs count as reworded, first one first. Ids are passed on as given, so equal ids
    // would appear twice.
    rewords: ({ firstBlockId, secondBlockId }) => [firstBlockId, secondBlockId],
  }),
  'document.blocks.move': command<After & { readonly blockIds: readonly string[] }>()({
    aims: 'word-document',
    fields: 'blockIds afterBlockId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
    shown: false,
  }),
  'document.blocks.copy': command<After & { readonly blockIds: readonly string[] }>()({
    aims: 'word-document',
    fields: 'blockIds afterBlockId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
    shown: false,
    copies: true,
  }),
  'paragraph.delete': command<{ readonly blockIds: readonly string[] }>()({
    aims: 'word-paragraph',
    fields: 'blockIds',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
    shown: false,
  }),
  'paragraph.format': command<{
    readonly blockIds: readonly string[]
    readonly format: Patch<ParagraphFormat> & {
      /**
       * For this property and the two below, `null` is a value distinct from leaving the key out,
       * so a truthiness test would mix the two up; for `outlineLevel` it would also swallow 0. All
       * three names belong to the `paragraph` family, which gives them write paths such as
       * `format.styleId`.
       */
      readonly styleId?: string | null
      readonly outlineLevel?: number | null
      readonly lineHeightRule?: LineHeightRule | null
    }
  }>()({
    aims: 'word-paragraph',
    fields: 'blockIds format',
    writes: 'format.{paragraph}',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'paragraph.list': command<{
    readonly blockIds: readonly string[]
    /**
     * The payload isn't split by action, so the compiler accepts any of the optional properties
     * with any action, such as a `definition` along with `promote`. The row's `writes` is just as
     * fixed: it names the same paths whichever action is sent.
     */
    readonly action: 'apply' | 'promote' | 'demote' | 'continue' | 'restart' | 'startNew' | 'updateDefinition'
    readonly startAt?: number
    readonly level?: number
    readonly listId?: string
    readonly definition?: NumberingDefinition
  }>()({
    aims: 'word-paragraph',
    fields: 'blockIds action startAt level listId definition',
    writes: '$operation action startAt level listId definition',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
  }),
  'style.set': command<{ readonly style: WordStyle }>()({
    aims: 'word-style-definition',
    fields: 'style',
    writes: 'style.{style}',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
  }),
  'style.delete': command<{ readonly styleId: string }>()({
    aims: 'word-style-definition',
    fields: 'styleId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
  }),
  'break.insert': command<Place & { readonly breakType: 'page' | 'column' | 'line' }>()({
    aims: 'word-text-range',
    fields: 'at breakType',
    writes: 'breakType',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    // Only a line break stays inside its paragraph, so only that kind is open to people who may
    // just fill in a form. For block `b3`, `line` gives `['b3']`, while `page` and `column` give
    // an empty list, meaning no paragraph qualifies.
    fills: ({ at, breakType }) => (breakType === 'line' ? [at.blockId] : []),
  }),
  'break.delete': command<{ readonly breakId: string }>()({
    aims: 'word-text-range',
    fields: 'breakId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
  }),
}
