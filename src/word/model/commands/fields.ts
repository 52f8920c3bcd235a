import type { ContentControl, RichTextParagraph } from '../records/annotation'
import type { ParagraphFormat, TextFormat } from '../records/format'
import type { TextRange, WordPosition } from '../records/position'
import type { NumberingDefinition } from '../records/style'

/**
 * What many commands take. `at` is a place in the text, `afterBlockId` the block after which something goes (the end of
 * the body when absent), `id` names the new node. A format is a patch: null removes the direct value.
 */

/** Every member may be set to null, which removes what stands there. */
export type Patch<T> = { readonly [Key in keyof T]?: T[Key] | null }

/** Bytes that a command brings, registered before it runs. */
export interface CommandMedia {
  readonly mediaAssets?: readonly { readonly id: string; readonly [key: string]: unknown }[]
}

export interface RichInsertParagraph {
  readonly runs: readonly {
    readonly text: string
    /** Laid over what is written at that place; null takes away what that has. */
    readonly format?: Patch<TextFormat>
    readonly hyperlink?: { readonly url: string }
    readonly field?: { readonly instruction: string }
  }[]
  readonly format?: ParagraphFormat
  readonly styleId?: string
  readonly list?: unknown
}

export type Place = { readonly at: WordPosition }

export type Optional<T> = { readonly [Key in keyof T]?: T[Key] }

export type NativePosition = { readonly nativePosition?: boolean }

export type After = { readonly afterBlockId?: string | null }

/** Text beside the body says which content controls stand in it; here are those that the document doesn't have yet. */
export interface CommandControls {
  readonly contentControls?: readonly ContentControl[]
}

/** The same for the lists in it. */
export interface CommandLists {
  readonly numberingDefinitions?: readonly NumberingDefinition[]
}

export interface NoteContent {
  readonly text?: string
  readonly body?: readonly RichTextParagraph[]
}

export type NamedOptions = Readonly<Record<string, unknown>>

/** The paragraphs in which a range begins and ends. */
export const endsOf = ({ anchor, focus }: TextRange): readonly string[] => [anchor.blockId, focus.blockId]
