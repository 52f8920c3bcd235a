/*
 * Declares the commands that insert, change and remove drawings, the elements in them, SmartArt
 * nodes and charts, along with some aimed at sections. An entry states its payload twice: the type
 * parameter gives the shape to the compiler, and the strings give it at run time, with `fields`
 * naming the members and `writes` the paths that the command can set. The two have to be kept in
 * step. The table holds no handlers. Write paths end up in capability ids such as
 * `drawing.move:$operation`, so renaming a key or a path changes what callers have to declare.
 */
import type { WordDrawingElement } from '../records/drawing'
import type { DrawingNode } from '../records/inline'
import type { CommandControls, CommandMedia, Optional, Patch, Place } from './fields'
import { command } from './row'

/**
 * Taken whole by `drawing.insert` and as a Partial by `drawing.chart.update`, so `kind` and
 * `series` are required only when the chart is new. A member added here needs a path in the
 * `writes` of both, once under `drawing.chart.` and once under `patch.`.
 */
export interface DrawingChartSpec {
  /**
   * A plain string, so the compiler lets any kind through; a misspelt one shows up only at run
   * time.
   */
  readonly kind: string
  readonly title?: string
  /** One of the 48 looks that office programs have numbers for. */
  readonly style?: number
  /**
   * The lists within a series are separate arrays, and the types tie neither their lengths nor
   * their order together. Whoever builds a spec has to keep them aligned. An empty array of series
   * also satisfies the type.
   */
  readonly series: readonly {
    readonly id?: string
    readonly name?: string
    readonly categories?: readonly (string | number)[]
    /**
     * null holds a place without a number: in [4, null, 6] the 6 stays at index 2. Filtering the
     * nulls out would shift later values against the other lists.
     */
    readonly values: readonly (number | null)[]
    /**
     * Numbers or null only, where `categories` also takes strings. Both are optional, and the type
     * lets a series carry both or neither.
     */
    readonly xValues?: readonly (number | null)[]
    readonly bubbleSizes?: readonly (number | null)[]
    readonly color?: string
  }[]
  /**
   * This and the three members below are `unknown`, so the compiler checks nothing in them, and
   * code that reads them must narrow them first.
   */
  readonly legend?: unknown
  readonly categoryAxis?: unknown
  readonly valueAxis?: unknown
  readonly dataLabels?: unknown
}

/**
 * The base of the payloads that act on a drawing already in the document. It is found by id and
 * not by its position, so `drawing.move` can add an `at` without the two being confused.
 */
type DrawingOnly = { readonly drawingId: string }

/**
 * For commands that take several elements of one drawing at once; elements of two drawings can't
 * be mixed, because there is a single `drawingId`. The type allows an empty list and repeated ids.
 */
type Elements = DrawingOnly & { readonly elementIds: readonly string[] }

/**
 * A node is named together with its drawing. `drawing.smartArt.node.add` doesn't build on this
 * type, since its node doesn't exist yet.
 */
type SmartArtNode = DrawingOnly & { readonly nodeId: string }

/** Drawings, diagrams and charts, and pages that are made of them. */
export const drawingCommands = {
  'drawing.insert': command<
    Place &
      CommandMedia & {
        /**
         * May be left out. It stands beside `drawing` and not inside it, which is why `id` is
         * omitted from the type below.
         */
        readonly id?: string
        /**
         * Partial, so that a payload can consist of nothing but a chart or a diagram: `{ chart: {
         * kind, series } }` compiles without any member of DrawingNode.
         */
        readonly drawing: Partial<Omit<DrawingNode, 'id' | 'type'>> & {
          readonly smartArt?: {
            readonly layout: string
            readonly items: readonly unknown[]
            readonly appearance?: unknown
          }
          /**
           * The full spec and not a Partial: a new chart has no earlier kind or series to fall
           * back on.
           */
          readonly chart?: DrawingChartSpec
        }
      }
  >()({
    aims: 'word-drawing',
    fields: 'mediaAssets at id drawing',
    writes:
      '$operation drawing.{drawing} drawing.elements[].{element} drawing.container drawing.smartArt.layout drawing.smartArt.items[] drawing.smartArt.appearance drawing.chart.kind drawing.chart.title drawing.chart.style drawing.chart.series[] drawing.chart.legend drawing.chart.categoryAxis drawing.chart.valueAxis drawing.chart.dataLabels',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    names: 'object',
  }),
  'drawing.format': command<
    DrawingOnly & {
      /**
       * A member left out isn't part of the patch, while null asks for its removal, so the two
       * must not be merged on the way. `elements` is kept out of the type; changes to single
       * elements have the `drawing.element.*` commands.
       */
      readonly format: Patch<Omit<DrawingNode, 'id' | 'type' | 'elements' | 'advancedObject'>>
    }
  >()({
    aims: 'word-drawing',
    fields: 'drawingId format',
    writes: 'format.{drawing}',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.duplicate': command<
    DrawingOnly & Optional<Place> & { readonly offsetX?: number; readonly offsetY?: number }
  >()({
    aims: 'word-drawing',
    fields: 'drawingId at offsetX offsetY',
    writes: '$operation offsetX offsetY',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.move': command<DrawingOnly & Place>()({
    aims: 'word-drawing',
    fields: 'drawingId at',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.delete': command<DrawingOnly>()({
    aims: 'word-drawing',
    fields: 'drawingId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'scan.applyReconstruction': command<CommandMedia & { readonly clientKey: string; readonly draft: unknown }>()({
    aims: 'word-section',
    fields: 'mediaAssets clientKey draft',
    writes: '$operation draft',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'template.instantiate': command<
    CommandMedia & {
      /**
       * Listed in `fields` but not in `writes`: it travels with the payload without having a write
       * path of its own.
       */
      readonly clientKey: string
      readonly model: unknown
      /**
       * Bindings and conditions each have their own write path, apart from the one for `model`, so
       * they can be told apart as `template.instantiate:bindings` and
       * `template.instantiate:conditions`.
       */
      readonly bindings?: unknown
      readonly conditions?: unknown
    }
  >()({
    aims: 'word-section',
    fields: 'mediaAssets clientKey model bindings conditions',
    writes: '$operation model bindings conditions',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
    copies: true,
  }),
  'page.setModel': command<CommandMedia & { readonly clientKey: string; readonly model: unknown }>()({
    aims: 'word-section',
    fields: 'mediaAssets clientKey model',
    writes: '$operation model',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'page.normalizeOrientation': command<DrawingOnly & { readonly rotation: number }>()({
    aims: 'word-drawing',
    fields: 'drawingId rotation',
    writes: 'rotation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'drawing.element.setPaint': command<
    DrawingOnly & {
      /**
       * Says which element is meant and is therefore absent from `writes`, which names only the
       * two paints.
       */
      readonly elementId: string
      /**
       * There are three cases to keep apart here: a string, null, and no member at all. A test for
       * truthiness would treat the last two alike. The same holds for `stroke`.
       */
      readonly fill?: string | null
      readonly stroke?: string | null
    }
  >()({
    aims: 'word-drawing-element',
    fields: 'drawingId elementId fill stroke',
    writes: 'fill stroke',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'drawing.applyPatch': command<
    DrawingOnly &
      CommandMedia & { readonly upsert?: readonly WordDrawingElement[]; readonly deleteKeys?: readonly string[] }
  >()({
    aims: 'word-drawing-element',
    fields: 'mediaAssets drawingId upsert deleteKeys',
    writes: '$operation upsert deleteKeys',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'drawing.element.add': command<DrawingOnly & CommandMedia & { readonly element: WordDrawingElement }>()({
    aims: 'word-drawing-element',
    fields: 'mediaAssets drawingId element',
    writes: '$operation element.{element}',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.element.update': command<
    DrawingOnly &
      CommandMedia &
      CommandControls & { readonly elementId: string; readonly changes: Patch<Omit<WordDrawingElement, 'id'>> }
  >()({
    aims: 'word-drawing-element',
    fields: 'mediaAssets contentControls drawingId elementId changes',
    writes: 'changes.{element}',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.element.delete': command<DrawingOnly & { readonly elementId: string }>()({
    aims: 'word-drawing-element',
    fields: 'drawingId elementId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.elements.align': command<
    Elements & { readonly mode: string; readonly relativeTo?: 'selection' | 'canvas' }
  >()({
    aims: 'word-drawing-element',
    fields: 'drawingId elementIds mode relativeTo',
    writes: 'mode relativeTo',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'drawing.elements.group': command<Elements & { readonly groupId?: string }>()({
    aims: 'word-drawing-element',
    fields: 'drawingId elementIds groupId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'drawing.elements.ungroup': command<Elements>()({
    aims: 'word-drawing-element',
    fields: 'drawingId elementIds',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
    shown: false,
  }),
  'drawing.elements.arrange': command<
    Elements & {
      /**
       * A closed set, so a misspelt mode fails to compile, unlike the `mode` of
       * `drawing.elements.align`, which is any string.
       */
      readonly mode: 'bringToFront' | 'bringForward' | 'sendBackward' | 'sendToBack'
    }
  >()({
    aims: 'word-drawing-element',
    fields: 'drawingId elementIds mode',
    writes: 'mode',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.elements.duplicate': command<Elements & { readonly offsetX?: number; readonly offsetY?: number }>()({
    aims: 'word-drawing-element',
    fields: 'drawingId elementIds offsetX offsetY',
    writes: '$operation offsetX offsetY',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.canvas.fit': command<DrawingOnly & { readonly padding?: number }>()({
    aims: 'word-drawing',
    fields: 'drawingId padding',
    writes: 'padding',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.smartArt.node.update': command<SmartArtNode & { readonly text: string }>()({
    aims: 'word-smartart',
    fields: 'drawingId nodeId text',
    writes: 'text',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.smartArt.node.format': command<
    SmartArtNode & {
      /**
       * Not a Patch: the types here accept no null, so a member can be given a value but not
       * removed as `drawing.format` allows. Each member has its own path in `writes`, for example
       * `format.bold`, and a new one needs a path there as well.
       */
      readonly format: {
        readonly fillColor?: string
        readonly lineColor?: string
        readonly lineWidth?: number
        readonly textColor?: string
        readonly fontFamily?: string
        readonly fontSize?: number
        /**
         * false is a value of its own and differs from leaving the member out, so look for
         * undefined and not for falsiness.
         */
        readonly bold?: boolean
      }
    }
  >()({
    aims: 'word-smartart',
    fields: 'drawingId nodeId format',
    writes:
      'format.fillColor format.lineColor format.lineWidth format.textColor format.fontFamily format.fontSize format.bold',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.smartArt.node.add': command<
    DrawingOnly & {
      /**
       * Accepted in the payload but without a path in `writes`, unlike the members that follow it.
       */
      readonly id?: string
      readonly text?: string
      /**
       * This and the next three members are independent options to the compiler. It accepts any
       * combination of them, including none, so the types give no order of precedence between
       * them.
       */
      readonly parentNodeId?: string
      readonly afterNodeId?: string
      readonly position?: string
      readonly referenceNodeId?: string
    }
  >()({
    aims: 'word-smartart',
    fields: 'drawingId id text parentNodeId afterNodeId position referenceNodeId',
    writes: '$operation text parentNodeId afterNodeId position referenceNodeId',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.smartArt.node.delete': command<SmartArtNode>()({
    aims: 'word-smartart',
    fields: 'drawingId nodeId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.smartArt.node.move': command<SmartArtNode & { readonly direction: 'up' | 'down' }>()({
    aims: 'word-smartart',
    fields: 'drawingId nodeId direction',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.smartArt.node.promote': command<SmartArtNode>()({
    aims: 'word-smartart',
    fields: 'drawingId nodeId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.smartArt.node.demote': command<SmartArtNode>()({
    aims: 'word-smartart',
    fields: 'drawingId nodeId',
    writes: '$operation',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.smartArt.node.picture': command<SmartArtNode & { readonly source: string; readonly altText?: string }>()({
    aims: 'word-smartart',
    fields: 'drawingId nodeId source altText',
    writes: 'source altText',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.smartArt.layout.change': command<DrawingOnly & { readonly layout: string }>()({
    aims: 'word-smartart',
    fields: 'drawingId layout',
    writes: 'layout',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.smartArt.format': command<DrawingOnly & { readonly appearance?: unknown; readonly reset?: boolean }>()({
    aims: 'word-smartart',
    fields: 'drawingId appearance reset',
    writes: 'appearance reset',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
  'drawing.chart.update': command<
    DrawingOnly & {
      /**
       * The Partial reaches only the top level. A patch can leave `series` out, but when it is
       * there it has the type of a full list, with `values` in each entry. That is why the path is
       * `patch.series`, where the insertion has `drawing.chart.series[]`. Null isn't accepted for
       * a member, as it would be in a Patch.
       */
      readonly patch: Partial<DrawingChartSpec>
      /** Permits a chart whose workbook can't be changed. */
      readonly allowCachedSeriesOnly?: boolean
    }
  >()({
    aims: 'word-chart',
    fields: 'drawingId patch allowCachedSeriesOnly',
    writes:
      'patch.kind patch.title patch.style patch.series patch.legend patch.categoryAxis patch.valueAxis patch.dataLabels',
    protection: 'tracked',
    reach: 'named',
    markdown: false,
  }),
}
