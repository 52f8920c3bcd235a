/*
 * Builds a table of commands for pictures, embedded objects, equations and shapes, keyed by
 * command name. Each row comes from `command<Payload>()(row)`: the first call fixes the payload
 * type, the second checks the row's `fields` string against it, so a payload property left out of
 * that string fails to compile. At run time the row is returned as it was given, and no document
 * is touched here. Every row can be recorded as tracked changes and reaches no further than what
 * it names. `{picture}` and `{shape}` in `writes` are expanded later by `expandFamilies`, so
 * `format.{picture}` starts with `format.altText`.
 */
import type { PictureNode, ShapeNode } from '../records/inline'
import type { MathAst, MathNode } from '@/text/equations'
import type { CommandMedia, NativePosition, Patch, Place } from './fields'
import { command } from './row'

/**
 * Either equation text still to be parsed or a finished tree, told apart by `kind`; `syntax` and
 * `multiline` exist only on the text form. The row check looks at top-level payload keys, so
 * `math.insert` and `math.replace` list just `input`, and a change inside this union needs no
 * change to their `fields`.
 */
export type EquationInput =
  | { readonly kind: 'linear'; readonly syntax?: string; readonly text: string; readonly multiline?: boolean }
  | { readonly kind: 'ast'; readonly root: MathAst }

/**
 * One step in the `operations` array of `math.edit`. Each `type` value is also spelled out in that
 * row's `writes`, so `matrix.insertRow` appears there as `operations.matrix.insertRow`. The
 * compiler doesn't compare `writes` with this union, so a new step type has to be added in both
 * places by hand.
 */
export type EquationOperation =
  | { readonly type: 'replace'; readonly root: MathAst }
  | { readonly type: 'insert' | 'delete'; readonly node?: MathNode; readonly nodeId?: string }
  | {
      /**
       * These four share one branch because they take the same operands. The dot is part of the
       * value, not a nested property.
       */
      readonly type: 'matrix.insertRow' | 'matrix.insertColumn' | 'matrix.deleteRow' | 'matrix.deleteColumn'
      /**
       * Names a matrix inside the equation; the equation itself is named once for the whole
       * command by `mathId`.
       */
      readonly matrixId: string
      /**
       * Counts rows or columns depending on `type`. As a plain number it isn't held to a range or
       * to whole values by the compiler.
       */
      readonly index: number
    }

/**
 * Mixed into the payload of the commands that address an existing equation; `math.insert` goes
 * without it because it has none to name yet. Wherever it is mixed in, `mathId` becomes a
 * top-level key and must stand in that row's `fields`.
 */
type EquationOnly = { readonly mathId: string }

/**
 * Leaves out identity and media, so a format patch can't turn one picture into another or swap its
 * image; that goes through the `assetId` of the insert and replace commands. The property names in
 * the `picture` family are a separate list, which has to be kept in step with `PictureNode` by
 * hand.
 */
type PicturePatch = Patch<Omit<PictureNode, 'id' | 'type' | 'src' | 'assetId'>>

/** Pictures, embedded objects, equations and plain shapes. */
export const objectCommands = {
  'picture.insert': command<
    Place &
      CommandMedia &
      NativePosition & { readonly id?: string; readonly assetId: string; readonly format?: PicturePatch }
  >()({
    aims: 'word-picture',
    fields: 'mediaAssets id at assetId format nativePosition',
    writes: 'position $operation assetId format.{picture}',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    names: 'object',
  }),
  'picture.replace': command<
    CommandMedia & {
      /**
       * Selects an existing picture, so it is listed in `fields` but not in `writes`, which holds
       * only what changes.
       */
      readonly pictureId: string
      readonly assetId: string
      /**
       * The one payload property that sets this command apart from `picture.replaceMedia`, which
       * writes `assetId` alone.
       */
      readonly altText?: string
    }
  >()({
    aims: 'word-picture',
    fields: 'mediaAssets pictureId assetId altText',
    writes: 'assetId altText',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'picture.replaceMedia': command<CommandMedia & { readonly pictureId: string; readonly assetId: string }>()({
    aims: 'word-picture',
    fields: 'mediaAssets pictureId assetId',
    writes: 'assetId',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'embeddedObject.update': command<
    CommandMedia & {
      readonly nodeId: string
      /**
       * Not to be confused with the `assetId` inside `picture`: one update can carry both, and
       * only this one is required.
       */
      readonly assetId: string
      /** Another picture for it, in a frame of the picture's size. */
      readonly picture?: { readonly assetId: string; readonly widthPx: number; readonly heightPx: number }
    }
  >()({
    aims: 'word-picture',
    fields: 'mediaAssets nodeId assetId picture',
    writes: 'assetId',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'embeddedObject.insert': command<
    Place &
      CommandMedia & {
        readonly id?: string
        readonly assetId: string
        /**
         * Width and height are optional one by one here, so either may come alone. In
         * `embeddedObject.update` a `picture` has to bring both.
         */
        readonly widthPx?: number
        readonly heightPx?: number
        /**
         * The row lists this group as the single word `object`, in `fields` and `writes` alike.
         * Its inner properties are therefore not checked against the row, and its own `assetId` is
         * separate from the one beside it.
         */
        readonly object: {
          readonly assetId: string
          readonly progId?: string
          readonly packageType?: string
          readonly fileName?: string
          readonly displayAsIcon?: boolean
        }
      }
  >()({
    aims: 'word-picture',
    fields: 'mediaAssets id at assetId widthPx heightPx object',
    writes: '$operation assetId widthPx heightPx object',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'picture.format': command<{ readonly pictureId: string; readonly format: PicturePatch }>()({
    aims: 'word-picture',
    fields: 'pictureId format',
    writes: 'format.{picture}',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'picture.delete': command<{ readonly pictureId: string }>()({
    aims: 'word-picture',
    fields: 'pictureId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: true,
  }),
  'math.insert': command<Place & { readonly input: EquationInput; readonly display?: boolean }>()({
    aims: 'word-math',
    fields: 'at input display',
    writes: '$operation input display',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'math.replace': command<EquationOnly & { readonly input: EquationInput }>()({
    aims: 'word-math',
    fields: 'mathId input',
    writes: 'input',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'math.edit': command<EquationOnly & { readonly operations: readonly EquationOperation[] }>()({
    aims: 'word-math',
    fields: 'mathId operations',
    writes:
      'operations.replace operations.insert operations.delete operations.matrix.insertRow operations.matrix.insertColumn operations.matrix.deleteRow operations.matrix.deleteColumn',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'math.setDisplay': command<EquationOnly & { readonly display: boolean }>()({
    aims: 'word-math',
    fields: 'mathId display',
    writes: 'display',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'math.move': command<EquationOnly & Place>()({
    aims: 'word-math',
    fields: 'mathId at',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'math.delete': command<EquationOnly>()({
    aims: 'word-math',
    fields: 'mathId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'shape.insert': command<Place & { readonly shapeType: string; readonly text?: string }>()({
    aims: 'word-shape',
    fields: 'at shapeType text',
    writes: '$operation shapeType text',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'shape.format': command<{ readonly shapeId: string; readonly format: Patch<Omit<ShapeNode, 'id' | 'type'>> }>()({
    aims: 'word-shape',
    fields: 'shapeId format',
    writes: 'format.{shape}',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'shape.delete': command<{ readonly shapeId: string }>()({
    aims: 'word-shape',
    fields: 'shapeId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
}
