/*
 * Declares the commands for document properties, protection, content controls, check boxes and
 * `altChunk` blocks, one row for each. The type given to `command` is the payload, and the object
 * behind it holds the facts about the command; `command.ts` merges these rows with those of other
 * groups and derives `DocxCommand` from them. `fields` lists payload keys, and `writes` the paths
 * that can count as set. In `setsPath`, `$operation` is met by every command, so a row without it,
 * such as `contentControl.update`, needs a property to change.
 */
import type { CheckBoxSymbol, ContentControl, ContentControlBinding } from '../records/annotation'
import type { DocumentPropertyMetadata, DocumentProtection } from '../records/document'
import type { TextRange, WordPosition } from '../records/position'
import type { CommandMedia, Patch, Place, RichInsertParagraph } from './fields'
import { command } from './row'

/**
 * The rows of insert and update name these keys again in `fields` and `writes`, so a new one
 * belongs there too.
 */
type ControlFields = Pick<ContentControl, 'tag' | 'title' | 'lock' | 'placeholder'> & {
  readonly binding?: ContentControlBinding
}

/**
 * `kind` decides which other keys exist, so check it before reading them. `empty` is a value of
 * its own, apart from a text of no characters.
 */
export type ControlValue =
  | { readonly kind: 'empty' }
  /** The day, where the text says one that was chosen. */
  | { readonly kind: 'text'; readonly text: string; readonly day?: string }
  | { readonly kind: 'richText'; readonly paragraphs: readonly RichInsertParagraph[] }
  | {
      readonly kind: 'image'
      readonly assetId: string
      readonly altText?: string
      readonly widthPx?: number
      readonly heightPx?: number
    }

/** Properties of the document, and content controls. */
export const controlCommands = {
  'document.language.set': command<{ readonly language: string }>()({
    aims: 'word-document-properties',
    fields: 'language',
    writes: 'language',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'document.title.set': command<{ readonly title: string }>()({
    aims: 'word-document-properties',
    fields: 'title',
    writes: 'title',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'document.property.set': command<
    {
      readonly name: string
      /**
       * Left open by the type, so a reader has to look at the value itself before using it;
       * `valueType` may be absent.
       */
      readonly value: unknown
      readonly formatId?: string
    } & Partial<Pick<DocumentPropertyMetadata, 'category' | 'valueType'>>
  >()({
    aims: 'word-document-properties',
    fields: 'name value category valueType formatId',
    writes: 'name value category valueType formatId',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'document.property.delete': command<{
    readonly name: string
    readonly category?: DocumentPropertyMetadata['category']
  }>()({
    aims: 'word-document-properties',
    fields: 'name category',
    writes: '$operation name category',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'document.protection.set': command<{ readonly protection: DocumentProtection | null }>()({
    aims: 'word-document-protection',
    fields: 'protection',
    writes: 'protection.{protection}',
    protection: 'always',
    reach: 'named',
    markdown: false,
    isSwitch: true,
  }),
  'contentControl.insert': command<
    ControlFields & {
      /**
       * The type requires neither `blockIds` nor `range`, and doesn't keep them from coming
       * together. Like `takeoverControlIds`, they are in `fields` but not in `writes`, so they add
       * no capability of their own.
       */
      readonly blockIds?: readonly string[]
      readonly range?: TextRange
      readonly id?: string
      readonly takeoverControlIds?: readonly string[]
    }
  >()({
    aims: 'word-content-control',
    fields: 'blockIds range id tag title binding lock placeholder takeoverControlIds',
    writes: '$operation id tag title binding.{binding} lock placeholder',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    names: 'object',
  }),
  'contentControl.update': command<{ readonly id: string } & Patch<ControlFields>>()({
    aims: 'word-content-control',
    fields: 'id tag title binding lock placeholder',
    writes: 'tag title binding.{binding} lock placeholder',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'contentControl.data.set': command<
    CommandMedia & { readonly id: string; readonly values: readonly ControlValue[] }
  >()({
    aims: 'word-content-control',
    fields: 'mediaAssets id values',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
    advertised: false,
  }),
  'checkBox.insert': command<
    Place & {
      /**
       * In `fields` but not in `writes`, like `at`: the choice comes under `$operation`.
       */
      readonly kind: 'contentControl' | 'formField' | 'symbol'
      readonly checked?: boolean
      readonly id?: string
      readonly title?: string
      readonly tag?: string
    }
  >()({
    aims: 'word-check-box',
    fields: 'at kind checked id title tag',
    writes: '$operation checked id title tag',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    advertised: false,
    // Names the block of the insertion point, whatever the kind.
    fills: ({ at }) => [at.blockId],
    names: 'object',
  }),
  'checkBox.update': command<{
    /**
     * The type doesn't tie `id`, `fieldId` or `at` to a `kind`, so code that reads a target must
     * cope with each being absent.
     */
    readonly target: {
      readonly kind: 'contentControl' | 'formField' | 'symbol'
      readonly id?: string
      readonly fieldId?: string
      readonly at?: WordPosition
    }
    readonly checked?: boolean
    /**
     * `writes` splits a symbol into `char` and `font`, so each can count as set without the other.
     */
    readonly checkedSymbol?: CheckBoxSymbol
    readonly uncheckedSymbol?: CheckBoxSymbol
    readonly defaultChecked?: boolean
    /**
     * Null differs from leaving the key out, as `holds` counts null as set.
     */
    readonly sizeHalfPoints?: number | null
    readonly enabled?: boolean
  }>()({
    aims: 'word-check-box',
    fields: 'target checked checkedSymbol uncheckedSymbol defaultChecked sizeHalfPoints enabled',
    writes:
      'checked checkedSymbol.char checkedSymbol.font uncheckedSymbol.char uncheckedSymbol.font defaultChecked sizeHalfPoints enabled',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    advertised: false,
    // A block is named only for a symbol with a position; the other targets, and a symbol without
    // `at`, give an empty list.
    fills: ({ target }) => (target.kind === 'symbol' && target.at ? [target.at.blockId] : []),
  }),
  'contentControl.delete': command<{ readonly id: string }>()({
    aims: 'word-content-control',
    fields: 'id',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'contentControl.unwrap': command<{ readonly id: string }>()({
    aims: 'word-content-control',
    fields: 'id',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'altChunk.convert': command<{ readonly blockId: string }>()({
    aims: 'word-altchunk',
    fields: 'blockId',
    writes: '$operation',
    protection: 'structure',
    reach: 'named',
    markdown: false,
  }),
}
