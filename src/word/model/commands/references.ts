/*
 * Builds the table of commands for links, bookmarks, cross-references, citations, bibliographies,
 * captions and other fields. Commands that create something take a place, a range or a target,
 * while later ones find it again by an id such as `fieldId` or `linkId`; bookmarks are found by
 * `name` instead. Text worked out elsewhere comes in through the payload, as `resolvedPages`,
 * `renderedText` or `renderedEntries`, because the rows only describe commands and compute
 * nothing. Every row can be recorded as tracked changes and reaches only what it names, and the
 * link commands alone are open to Markdown documents.
 */
import type { TextRange } from '../records/position'
import type { NamedOptions, NativePosition, Optional, Place } from './fields'
import type { ResolvedPage } from './lists'
import { command } from './row'

/**
 * Used whole by `reference.insert` and through `Partial` by `reference.edit`, where only `fieldId`
 * stays required. A property added here becomes a key of both payloads, so neither row compiles
 * until its `fields` string lists it. The `writes` strings aren't checked that way and need the
 * same care by hand.
 */
export interface ReferenceOptions {
  /**
   * Says how `targetId` is to be read. It isn't tied to `insertAs` by the type, so the compiler
   * accepts pairs such as `bookmark` with `captionText`, and code that handles the command can't
   * rely on the two fitting together.
   */
  readonly targetType: 'bookmark' | 'heading' | 'numberedItem' | 'caption' | 'footnote' | 'endnote'
  /**
   * A plain string for every kind of target, so it means little without `targetType`. In
   * `reference.edit` both are optional, and one can arrive without the other.
   */
  readonly targetId: string
  /**
   * Which aspect of the target the reference shows. Some values differ only in detail, like the
   * three for paragraph numbers, so code that branches on this should compare whole values, not
   * prefixes: `paragraphNumber` is also the start of `paragraphNumberNoContext`.
   */
  readonly insertAs:
    | 'text'
    | 'pageNumber'
    | 'aboveBelow'
    | 'paragraphNumber'
    | 'paragraphNumberNoContext'
    | 'paragraphNumberFullContext'
    | 'noteNumber'
    | 'noteNumberFormatted'
    | 'entireCaption'
    | 'labelAndNumber'
    | 'captionText'
  /**
   * This flag and the next two may be left out. In an edit, an absent flag is something other than
   * `false`, so the two shouldn't be folded together before the command is handled.
   */
  readonly includePosition?: boolean
  readonly hyperlink?: boolean
  readonly preserveFormatting?: boolean
  /**
   * Written under another name: the rows list it in `writes` as `format.characterStyleId`, as
   * `link.add` does too. Looking for `textStyleId` among the write paths therefore finds nothing.
   */
  readonly textStyleId?: string
}

/**
 * The whole payload of commands that act on an existing field without further input, such as
 * `reference.delete` or `field.unlink`. The edit commands add their own properties to it, and
 * `bibliography.update` wraps it in `Optional`.
 */
type FieldOnly = { readonly fieldId: string }

/** Links, bookmarks, references, citations and fields. */
export const referenceCommands = {
  'link.add': command<{ readonly range: TextRange; readonly url: string; readonly textStyleId?: string }>()({
    aims: 'word-hyperlink',
    fields: 'range url textStyleId',
    writes: '$operation url format.characterStyleId',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
  }),
  'link.edit': command<{ readonly linkId: string; readonly url?: string; readonly tooltip?: string | null }>()({
    aims: 'word-hyperlink',
    fields: 'linkId url tooltip',
    writes: 'url tooltip',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
    shown: false,
  }),
  'link.text.set': command<{ readonly linkId: string; readonly text: string }>()({
    aims: 'word-hyperlink',
    fields: 'linkId text',
    writes: 'text',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
  }),
  'link.remove': command<{ readonly linkId: string }>()({
    aims: 'word-hyperlink',
    fields: 'linkId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
    shown: false,
  }),
  'bookmark.add': command<{ readonly range: TextRange; readonly name: string }>()({
    aims: 'word-bookmark',
    fields: 'range name',
    writes: '$operation name',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'bookmark.rename': command<{ readonly name: string; readonly newName: string }>()({
    aims: 'word-bookmark',
    fields: 'name newName',
    writes: 'name newName',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'bookmark.delete': command<{ readonly name: string }>()({
    aims: 'word-bookmark',
    fields: 'name',
    writes: '$operation name',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'reference.insert': command<Place & ReferenceOptions>()({
    aims: 'word-reference-field',
    fields: 'at targetId targetType insertAs includePosition hyperlink preserveFormatting textStyleId',
    writes:
      '$operation targetId targetType insertAs includePosition hyperlink preserveFormatting format.characterStyleId',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'reference.edit': command<FieldOnly & Partial<ReferenceOptions>>()({
    aims: 'word-reference-field',
    fields: 'fieldId targetId targetType insertAs includePosition hyperlink preserveFormatting textStyleId',
    writes: 'targetId targetType insertAs includePosition hyperlink preserveFormatting format.characterStyleId',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'reference.update': command<FieldOnly>()({
    aims: 'word-reference-field',
    fields: 'fieldId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'reference.updateAll': command<{ readonly resolvedPages?: readonly ResolvedPage[] }>()({
    aims: 'word-reference-field',
    fields: 'resolvedPages',
    writes: '$operation resolvedPages',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'reference.delete': command<FieldOnly>()({
    aims: 'word-reference-field',
    fields: 'fieldId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'citation.source.upsert': command<{ readonly source: Readonly<Record<string, unknown>> }>()({
    aims: 'word-citation-library',
    fields: 'source',
    writes: 'source',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'citation.source.delete': command<{ readonly sourceId: string }>()({
    aims: 'word-citation-library',
    fields: 'sourceId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'citation.style.set': command<{ readonly styleId: string; readonly locale?: string }>()({
    aims: 'word-citation-library',
    fields: 'styleId locale',
    writes: 'styleId locale',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'citation.insert': command<Place & { readonly cluster: unknown; readonly renderedText?: string }>()({
    aims: 'word-citation-field',
    fields: 'at cluster renderedText',
    writes: '$operation cluster renderedText',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'citation.edit': command<FieldOnly & { readonly cluster?: unknown; readonly renderedText?: string }>()({
    aims: 'word-citation-field',
    fields: 'fieldId cluster renderedText',
    writes: 'cluster renderedText',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'citation.delete': command<FieldOnly>()({
    aims: 'word-citation-field',
    fields: 'fieldId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'citation.updateAll': command<{ readonly renderedTextByFieldId?: Readonly<Record<string, string>> }>()({
    aims: 'word-citation-field',
    fields: 'renderedTextByFieldId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'bibliography.insert': command<
    Place & {
      readonly gallery?: string
      readonly title?: string
      /**
       * Entries are `unknown` here and in `bibliography.update`, so their shape has to be checked
       * where they are used. Both rows list the array as one write path, not one for each entry.
       */
      readonly renderedEntries?: readonly unknown[]
    }
  >()({
    aims: 'word-bibliography-field',
    fields: 'at gallery title renderedEntries',
    writes: '$operation renderedEntries',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'bibliography.update': command<Optional<FieldOnly> & { readonly renderedEntries?: readonly unknown[] }>()({
    aims: 'word-bibliography-field',
    fields: 'fieldId renderedEntries',
    writes: '$operation renderedEntries',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'field.insert': command<Place & { readonly field: string } & NamedOptions>()({
    aims: 'word-field',
    fields:
      'at field identifier numberFormat chapterLevel separator behavior resetTo styleName styleMode propertyName entryText entryLevel entryIdentifier indexMain indexSub indexCrossReference indexPageRangeBookmark indexBoldPageNumber indexItalicPageNumber indexYomi longCitation shortCitation category authorityBoldPageNumber authorityItalicPageNumber',
    writes:
      '$operation field identifier numberFormat chapterLevel separator behavior resetTo styleName styleMode propertyName',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'field.update': command<FieldOnly>()({
    aims: 'word-field',
    fields: 'fieldId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'field.delete': command<FieldOnly>()({
    aims: 'word-field',
    fields: 'fieldId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'field.unlink': command<FieldOnly>()({
    aims: 'word-field',
    fields: 'fieldId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'field.updateAll': command<{ readonly includeGeneratedLists?: boolean; readonly markDirty?: boolean }>()({
    aims: 'word-field',
    fields: 'includeGeneratedLists markDirty',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'caption.insert': command<
    NativePosition & {
      /**
       * Names the new caption block, as `names: 'block'` says; what the caption belongs to is
       * given by `target`.
       */
      readonly id?: string
      readonly bookmarkName?: string
      /**
       * Picks out what gets the caption and is not itself changed, hence its place in `fields` but
       * not in `writes`.
       */
      readonly target: string
      /**
       * Required even when `excludeLabel` is true, so `{ label: 'Figure', excludeLabel: true }` is
       * a valid combination and dropping the label is not.
       */
      readonly label: string
      readonly text?: string
      /**
       * Limited to two words here, whereas `paragraph.insert` has a `position` of type `unknown`.
       * It is separate from `nativePosition`, which the row lists on its own.
       */
      readonly position?: 'above' | 'below'
      /**
       * This one, `chapterLevel` and `separator` go under the same names in `field.insert`, so a
       * renaming in one row would leave the two out of step.
       */
      readonly numberFormat?: string
      readonly chapterLevel?: number
      readonly separator?: string
      /**
       * Holds the name of a separator, not the character, so it has to be translated before it can
       * go into text. `separator` above is a free string and a different setting.
       */
      readonly textSeparator?: 'colon' | 'emDash' | 'enDash' | 'period' | 'tab' | 'space'
      readonly excludeLabel?: boolean
      /**
       * Keeps its own name in `writes`, unlike `textStyleId` in the reference commands, which
       * becomes a path under `format`.
       */
      readonly styleId?: string
    }
  >()({
    aims: 'word-caption',
    fields:
      'id bookmarkName target label text nativePosition position numberFormat chapterLevel separator textSeparator excludeLabel styleId',
    writes:
      '$operation bookmarkName label text position numberFormat chapterLevel separator textSeparator excludeLabel styleId',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    names: 'block',
  }),
}
