/*
 * Builds the table of commands for comments, change tracking and revisions, where the rows differ
 * mostly in what they permit and how far they reach. Adding, editing, answering or resolving a
 * comment leaves the rest of the document saying what it did, so those reach nothing. Accepting or
 * rejecting revisions is marked `structure`: no tracked change can stand for it, and a document
 * that insists on tracking refuses it. `tracking.set` is a switch, so steps of the history leave
 * it as it is.
 */
import type { CommentSuggestion } from '../records/annotation'
import type { RevisionProvenance } from '../records/inline'
import type { TextRange } from '../records/position'
import type { NoteContent } from './fields'
import { command } from './row'

/** Comments and tracked changes. */
export const reviewCommands = {
  'comment.add': command<
    NoteContent & {
      readonly range: TextRange
      /** "block" comments on the whole paragraph. */
      readonly scope?: string
      /**
       * Its status can be changed later through `suggestionStatus` in `comment.edit`, without
       * sending the suggestion again.
       */
      readonly suggestion?: CommentSuggestion
      readonly externalId?: string
      readonly marker?: unknown
    }
  >()({
    aims: 'word-comment',
    fields: 'range scope text body suggestion externalId marker',
    writes: '$operation text body suggestion externalId scope marker',
    protection: 'tracked',
    reach: 'nothing',
    markdown: false,
  }),
  'comment.edit': command<
    NoteContent & {
      readonly commentId: string
      /**
       * Taken from the `status` of `CommentSuggestion`, so the allowed values follow that type and
       * aren't repeated here.
       */
      readonly suggestionStatus?: CommentSuggestion['status']
    }
  >()({
    aims: 'word-comment',
    fields: 'commentId text body suggestionStatus',
    writes: 'text body suggestionStatus',
    protection: 'tracked',
    reach: 'nothing',
    markdown: false,
  }),
  'comment.reply': command<NoteContent & { readonly commentId: string }>()({
    aims: 'word-comment',
    fields: 'commentId text body',
    writes: '$operation text body',
    protection: 'tracked',
    reach: 'nothing',
    markdown: false,
  }),
  'comment.replaceAnchoredContent': command<{
    readonly commentId: string
    /**
     * Travels with the command but is absent from `writes`; the text that ends up in the document
     * is `text`.
     */
    readonly expectedText: string
    readonly text: string
  }>()({
    aims: 'word-comment',
    fields: 'commentId expectedText text',
    writes: '$operation text',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'comment.resolve': command<{ readonly commentId: string; readonly resolved: boolean }>()({
    aims: 'word-comment',
    fields: 'commentId resolved',
    writes: 'resolved',
    protection: 'tracked',
    reach: 'nothing',
    markdown: false,
  }),
  'comment.delete': command<{ readonly commentId: string }>()({
    aims: 'word-comment',
    fields: 'commentId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'comment.deleteAll': command<{ readonly authors?: readonly string[]; readonly resolved?: boolean }>()({
    aims: 'word-comment',
    fields: 'authors resolved',
    writes: '$operation',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
  }),
  'tracking.set': command<{
    /**
     * The three settings are independent and optional. `{ enabled: true }` says nothing about the
     * other two, so an absent one must not be read as `false`.
     */
    readonly enabled?: boolean
    readonly trackFormatting?: boolean
    readonly trackMoves?: boolean
  }>()({
    aims: 'word-track-changes',
    fields: 'enabled trackFormatting trackMoves',
    writes: 'enabled trackFormatting trackMoves',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
    isSwitch: true,
  }),
  'revision.accept': command<{ readonly revisionIds?: readonly string[] }>()({
    aims: 'word-revision',
    fields: 'revisionIds',
    writes: '$operation',
    protection: 'structure',
    reach: 'far',
    markdown: false,
  }),
  'revision.reject': command<{ readonly revisionIds?: readonly string[] }>()({
    aims: 'word-revision',
    fields: 'revisionIds',
    writes: '$operation',
    protection: 'structure',
    reach: 'far',
    markdown: false,
  }),
  'revision.suggestReplace': command<{
    readonly zoneId: string
    /**
     * Input only, like `zoneId`: the row describes the change as a whole through `$operation` and
     * gives no separate path for any property.
     */
    readonly originalText: string
    /**
     * Has no declared shape, so it needs narrowing before use.
     */
    readonly content: unknown
    readonly provenance?: RevisionProvenance
  }>()({
    aims: 'word-revision',
    fields: 'zoneId originalText content provenance',
    writes: '$operation',
    protection: 'tracked',
    reach: 'far',
    markdown: false,
    shown: false,
    advertised: false,
  }),
}
