/*
 * Declares the commands that insert, set up, refresh and delete tables of contents, indexes and
 * tables of authorities. Insertions may name a block to follow, while the other commands find an
 * existing list by `listId`. Page labels aren't computed here: the caller passes them to the
 * update commands in `resolvedPages`, matched to fields by id.
 */
import type { After, NamedOptions } from './fields'
import { command } from './row'

/** The page of a field, which only layout knows. */
export interface ResolvedPage {
  readonly fieldId: string
  readonly target?: string
  /**
   * A string and not a number, so it can hold labels such as "iv" or "A-3". Don't calculate with
   * it or sort by it as if it were a count.
   */
  readonly pageLabel: string
}

/** Of a list that is made of fields in the text: entries get the pages of their fields. */
interface MarkedListUpdate {
  /**
   * Shared by `index.update` and `authorities.update`. `toc.update` spells out its own payload,
   * because it also requires a `mode` and lets `markDirty` be null.
   */
  readonly listId: string
  /**
   * In `fields` but not in `writes`, so setting it has no write path of its own, whereas
   * `resolvedPages` has one.
   */
  readonly markDirty?: boolean
  readonly resolvedPages?: readonly ResolvedPage[]
}

/** Lists that fields generate: tables of contents, indexes, tables of authorities. */
export const listCommands = {
  'toc.insert': command<After & NamedOptions>()({
    aims: 'word-table-of-contents',
    fields: '{tocOptions} afterBlockId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'index.insert': command<After & NamedOptions>()({
    aims: 'word-index',
    fields:
      'afterBlockId title columns identifier runIn includeHeadings headingFormat entryPageSeparator pageListSeparator pageRangeSeparator crossReferenceSeparator bookmark letterRange useYomi languageId pageSequenceIdentifier sequenceSeparator tabLeader sortOrder formatPreset',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'index.options': command<{ readonly listId: string } & NamedOptions>()({
    aims: 'word-index',
    fields:
      'listId title columns identifier runIn includeHeadings headingFormat entryPageSeparator pageListSeparator pageRangeSeparator crossReferenceSeparator bookmark letterRange useYomi languageId pageSequenceIdentifier sequenceSeparator tabLeader sortOrder formatPreset',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'index.delete': command<{ readonly listId: string; readonly keepTitle?: boolean }>()({
    aims: 'word-index',
    fields: 'listId keepTitle',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'index.update': command<MarkedListUpdate>()({
    aims: 'word-index',
    fields: 'listId markDirty resolvedPages',
    writes: '$operation resolvedPages',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'authorities.insert': command<
    After & {
      /**
       * These four options are typed one by one, so a wrong type is caught here. The payloads
       * built on NamedOptions accept any name with any value, and for them a misspelt option still
       * compiles.
       */
      readonly category?: number
      readonly usePassim?: boolean
      readonly keepFormatting?: boolean
      readonly tabLeader?: string
    }
  >()({
    aims: 'word-table-of-authorities',
    fields: 'afterBlockId category usePassim keepFormatting tabLeader',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'authorities.update': command<MarkedListUpdate>()({
    aims: 'word-table-of-authorities',
    fields: 'listId markDirty resolvedPages',
    writes: '$operation resolvedPages',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'toc.options': command<{ readonly listId: string } & NamedOptions>()({
    aims: 'word-table-of-contents',
    fields: '{tocOptions} listId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'toc.delete': command<{ readonly listId: string; readonly keepTitle?: boolean }>()({
    aims: 'word-table-of-contents',
    fields: 'listId keepTitle',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'toc.update': command<{
    readonly listId: string
    /**
     * Required, and a write path in its own right, `toc.update:mode`. The type doesn't link it to
     * `resolvedPages`: 'pageNumbers' compiles without any pages, so code that handles it has to
     * expect that.
     */
    readonly mode: 'entire' | 'pageNumbers'
    readonly markDirty?: boolean | null
    readonly resolvedPages?: readonly ResolvedPage[]
  }>()({
    aims: 'word-table-of-contents',
    fields: 'listId mode markDirty resolvedPages',
    writes: '$operation mode resolvedPages',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
}
