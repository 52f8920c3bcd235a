/*
 * Declares the commands that change sections, headers, footers, notes and horizontal lines. In
 * each entry, the first call of `command` states the payload type and the second takes a row of
 * plain data about it. In the row, `fields` names the payload's keys and `writes` the paths that
 * the command can change; schema.ts expands such strings into lists. No code here carries out a
 * command. Section and header commands have the reach 'far', while those for notes and lines have
 * 'named'.
 */
import type { NoteSeparator } from '../records/document'
import type { HeaderFooter, HeaderFooterMarkup, SectionType, WordSection } from '../records/section'
import type { After, CommandControls, CommandLists, CommandMedia, NoteContent, Patch, Place } from './fields'
import { command } from './row'

/**
 * Together with `sectionId` and an optional variant, this tells which header or footer of a
 * section a payload is about.
 */
export type HeaderFooterKind = 'header' | 'footer'

/**
 * There is no 'odd': in WordprocessingML the default header also serves the odd pages once even
 * pages have their own.
 */
export type HeaderFooterVariant = 'default' | 'first' | 'even'

/**
 * Shared by `headerFooter.configure` and `headerFooter.set`, so a key added here has to go into
 * the `fields` string of both rows. Only `sectionId` and `kind` are required; a payload with just
 * these two passes the type and changes no option.
 */
interface HeaderFooterOptions {
  readonly sectionId: string
  readonly kind: HeaderFooterKind
  /**
   * The row of `headerFooter.configure` lists this under `fields` only, as part of the address,
   * while `headerFooter.set` counts it among its writes as well.
   */
  readonly variant?: HeaderFooterVariant
  readonly differentFirstPage?: boolean
  readonly differentOddEven?: boolean
  readonly linkedToPrevious?: boolean
  readonly includePageNumber?: boolean
  readonly pageNumberFormat?: string
  /**
   * Null is a value of its own here, apart from a key that is left out. A test for truth would mix
   * up null, 0 and absence, so compare with undefined and null explicitly.
   */
  readonly pageNumberStart?: number | null
}

/**
 * Leaves out the ID, header and footer of the record, so that `section.format` can neither rename
 * a section nor replace its header or footer, which have their own commands below.
 */
type SectionPatch = Patch<Omit<WordSection, 'id' | 'header' | 'footer'>> & {
  /**
   * A property in both halves of an intersection has to fit both types. A margin is therefore a
   * number or absent, even if `Patch` by itself would admit another value for it.
   */
  readonly [
    Margin in 'marginTop' | 'marginRight' | 'marginBottom' | 'marginLeft' | 'marginHeader' | 'marginFooter'
  ]?: number
}

/** Sections with their headers, footers and notes. */
export const sectionCommands = {
  'section.format': command<{ readonly sectionId: string; readonly format: SectionPatch }>()({
    aims: 'word-section',
    fields: 'sectionId format',
    writes: 'format.{section}',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
  }),
  'section.delete': command<{ readonly sectionId: string; readonly removeEmpty?: boolean }>()({
    aims: 'word-section',
    fields: 'sectionId removeEmpty',
    writes: '$operation removeEmpty',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
    shown: false,
    advertised: false,
  }),
  'section.insert': command<After & { readonly sectionType?: SectionType }>()({
    aims: 'word-section',
    fields: 'afterBlockId sectionType',
    writes: '$operation sectionType',
    protection: 'structure',
    reach: 'far',
    markdown: false,
  }),
  'headerFooter.configure': command<HeaderFooterOptions>()({
    aims: 'word-header-footer',
    fields:
      'sectionId kind variant differentFirstPage differentOddEven linkedToPrevious includePageNumber pageNumberFormat pageNumberStart',
    writes: 'differentFirstPage differentOddEven linkedToPrevious includePageNumber pageNumberFormat pageNumberStart',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
    shown: false,
    inHeaderFooter: true,
  }),
  'headerFooter.text.replace': command<{
    /**
     * Unlike its neighbours, this command addresses its text by part and offsets, not by section,
     * kind and variant.
     */
    readonly part: string
    readonly start: number
    readonly end: number
    /**
     * Goes along with the offsets but is no write: of the five keys, only `replacement` is listed
     * as changed.
     */
    readonly expectedText: string
    readonly replacement: string
  }>()({
    aims: 'word-header-footer',
    fields: 'part start end expectedText replacement',
    writes: 'replacement',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
    shown: false,
    inHeaderFooter: true,
  }),
  'headerFooter.set': command<
    HeaderFooterOptions &
      CommandMedia &
      CommandControls &
      CommandLists & {
        /**
         * The type sets no rule between `text`, `content`, `format` and `remove`: a payload may
         * hold several of them or none, so whoever reads it cannot count on exactly one.
         */
        readonly text?: string
        readonly content?: readonly HeaderFooterMarkup[]
        /**
         * Taken from the record by index, so a change to the format of `HeaderFooter` reaches this
         * payload without an edit here.
         */
        readonly format?: HeaderFooter['format']
        readonly remove?: boolean
      }
  >()({
    aims: 'word-header-footer',
    fields:
      'mediaAssets contentControls numberingDefinitions sectionId kind variant text content format includePageNumber differentFirstPage differentOddEven linkedToPrevious pageNumberFormat pageNumberStart remove',
    writes:
      'kind variant text content format includePageNumber differentFirstPage differentOddEven linkedToPrevious pageNumberFormat pageNumberStart remove',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
    inHeaderFooter: true,
  }),
  'footnote.add': command<Place & NoteContent & CommandControls & CommandLists & { readonly customMark?: string }>()({
    aims: 'word-footnote',
    fields: 'contentControls numberingDefinitions at text body customMark',
    writes: '$operation text body customMark',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'footnote.edit': command<NoteContent & CommandControls & CommandLists & { readonly footnoteId: string }>()({
    aims: 'word-footnote',
    fields: 'contentControls numberingDefinitions footnoteId text body',
    writes: '$operation text body',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'footnote.delete': command<{ readonly footnoteId: string }>()({
    aims: 'word-footnote',
    fields: 'footnoteId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'endnote.add': command<Place & NoteContent & CommandControls & CommandLists & { readonly customMark?: string }>()({
    aims: 'word-endnote',
    fields: 'contentControls numberingDefinitions at text body customMark',
    writes: '$operation text body customMark',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'endnote.edit': command<NoteContent & CommandControls & CommandLists & { readonly endnoteId: string }>()({
    aims: 'word-endnote',
    fields: 'contentControls numberingDefinitions endnoteId text body',
    writes: '$operation text body',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'endnote.delete': command<{ readonly endnoteId: string }>()({
    aims: 'word-endnote',
    fields: 'endnoteId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'note.convert': command<{ readonly noteId: string; readonly to: 'footnote' | 'endnote' }>()({
    aims: 'word-note',
    fields: 'noteId to',
    writes: '$operation to',
    protection: 'structure',
    reach: 'named',
    markdown: false,
  }),
  'note.separator.set': command<{
    readonly kind: 'footnote' | 'endnote'
    /**
     * The three parts are the special note kinds of WordprocessingML: the line above the notes,
     * the line above notes that run on from the page before, and the notice that they continue.
     */
    readonly part: 'separator' | 'continuationSeparator' | 'continuationNotice'
    readonly content?: NoteSeparator
  }>()({
    aims: 'word-note',
    fields: 'kind part content',
    writes: '$operation kind part',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'horizontalLine.insert': command<After>()({
    aims: 'word-paragraph',
    fields: 'afterBlockId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
  }),
}
