/*
 * Plays the commands of a metafile document in order onto a canvas context. Each command goes
 * through execute, which picks between plain dispatch and a detour that combines pixels by a
 * raster operation. Dispatch tries mapping, groups, objects, clips and state settings before it
 * draws. The state object holds what the commands have set, and save and restore keep copies of it
 * on a stack; the clip reaches the canvas just before drawing. Pictures inside pictures get a
 * renderer of their own that shares the record budget.
 */
import type { CommandOf, GroupCommand, MetafileCommand, RegionCommand, StateCommand } from '../command'
import { parseRgbColor } from '../color'
import type { MetafileDocument } from '../document'
import { type MetafileObject, metafileStockObject } from '../drawing-objects'
import { type Matrix, normalizeRect, type Point, type Rect, type Size } from '../geometry'
import { exceedsBitmapLimits, type MetafileLimits, resolveMetafileLimits } from '../limits'
import {
  applyMetafileMappingCommand,
  type EmfPlusScope,
  mapMetafilePoint,
  metafileDeviceProjection,
  metafileRestoreCount,
  withMetafileGraphicsMapping,
} from '../mapping'
import { MetafileParseError } from '../parse-error'
import { evaluateRop2 } from '../raster-operation'
import { drawBitmap, drawPatternBlt } from './bitmap-transfer'
import { applyClipCommand, clipPath } from './clipping'
import {
  type ClipOperation,
  COPY_PEN,
  createGraphicsState,
  HALFTONE,
  type MetafileGraphicsState,
  type Palette,
} from './graphics-state'
import { drawEmbeddedMetafile, drawNestedMetafile, type RecordBudget } from './nested-metafiles'
import { PaintFactory } from './paints'
import { PathBracket } from './path-bracket'
import type { MetafileRenderOptions } from './render-options'
import { drawShape, drawVector } from './shapes'
import { createSurface, type MetafileSurface, type SurfaceContext } from './surface'
import { drawDriverString, drawString, drawText } from './text'

/**
 * The table's palettes are of the state's own type, because changePalette gives them new entries.
 */
type TableObject = Exclude<MetafileObject, { readonly kind: 'palette' }> | ({ readonly kind: 'palette' } & Palette)

/** Kinds whose colours are combined with what's there when the file asks for it. */
const COMBINED = new Set<MetafileCommand['kind']>([
  'line-to',
  'polyline',
  'polygon',
  'poly-polygon',
  'bezier',
  'poly-draw',
  'rectangle',
  'round-rectangle',
  'ellipse',
  'arc',
  'angle-arc',
  'flood-fill',
  'paint-region',
  'paint-region-object',
])
const PATH_PAINTS = new Set<MetafileCommand['kind']>(['fill-path', 'stroke-path', 'stroke-fill-path'])
const NO_OPERATION = 11
const XOR = 7
const LINES = new Set<MetafileCommand['kind']>(['line-to', 'polyline', 'bezier', 'poly-draw', 'stroke-path'])
/** They need what is there already. */
const BASED_ON_PIXELS = new Set<MetafileCommand['kind']>(['flood-fill', 'paint-region', 'paint-region-object'])
const MAX_PALETTE = 65_536

/**
 * Plays a document onto a canvas of a fixed size, as the device context would that it was made for. All settings live in
 * `state`; the canvas gets them when something is drawn.
 */
export class MetafileCanvasRenderer {
  readonly limits: MetafileLimits
  readonly objects = new Map<number, TableObject>()
  /**
   * Field initialisers run before the body of the constructor, so state and limits aren't set yet.
   * The factory may keep the reference but must not read from it while it's being built.
   */
  readonly paints = new PaintFactory(this)
  readonly path = new PathBracket()
  readonly surfaceRect: Rect
  state: MetafileGraphicsState
  renderedRecords = 0
  readonly unsupportedRecords: number

  /**
   * The mode of the last shape, not of the last command: text or bitmaps in between leave it as it
   * is. isStencil looks at it.
   */
  private lastRop2 = COPY_PEN
  /** Set while points lie on whole pixels: areas between them, and lines through their middles. */
  private pixelOffset: number | undefined
  private readonly stack: MetafileGraphicsState[] = []
  private readonly emfPlusScope: EmfPlusScope
  private readonly deviceOrigin: Point
  private readonly deviceScale: Size
  /** The clip that the canvas has now. */
  private appliedClip: readonly ClipOperation[] = []

  constructor(
    readonly document: MetafileDocument,
    readonly context: SurfaceContext,
    readonly width: number,
    readonly height: number,
    readonly options: MetafileRenderOptions,
    readonly nestingDepth = 0,
    readonly budget: RecordBudget = { left: resolveMetafileLimits(options).maxRecords },
  ) {
    this.limits = resolveMetafileLimits(options)
    this.surfaceRect = { left: 0, top: 0, right: width, bottom: height }
    this.unsupportedRecords = document.warnings.filter(({ code }) => code === 'unsupported-record').length
    const { origin, scale } = metafileDeviceProjection(document, { width, height })
    this.deviceOrigin = origin
    this.deviceScale = scale
    this.state = createGraphicsState(document, this.surfaceRect)
    this.emfPlusScope = { active: false, world: this.state.world, pageScale: this.state.pageScale }
  }

  run(): { renderedRecords: number; unsupportedRecords: number } {
    const { context, options, unsupportedRecords, width, height } = this
    if (options.strict && unsupportedRecords > 0) {
      throw new Error(`${unsupportedRecords} metafile records are not supported`)
    }
    // All records of a document are charged before the first is played, and nested pictures draw
    // on the same budget. With a limit of 1000, an outer document of 600 records can play a nested
    // one of 300 once; the second time the budget falls to -200 and playing stops.
    this.budget.left -= this.document.records.length
    if (this.budget.left < 0) {
      throw new MetafileParseError(`Record count exceeds ${this.limits.maxRecords}`, 0, 'limit-exceeded')
    }
    // This first save protects the caller's settings. The second one, below, is the point without
    // a clip to which syncClip goes back. The finally block undoes both, so saves and restores
    // have to stay in balance.
    context.save()
    context.setTransform(1, 0, 0, 1, 0, 0)
    context.clearRect(0, 0, width, height)
    if (options.backgroundColor) {
      context.fillStyle = options.backgroundColor
      context.fillRect(0, 0, width, height)
    }
    this.setSmoothing(options.imageSmoothing ?? false)
    context.save()
    this.applySettings()
    try {
      for (const { command } of this.document.records) {
        if (!command || command.kind === 'unsupported') continue
        this.execute(command)
        // Counts top-level records that came through without an exception. The commands inside a
        // group count as one.
        this.renderedRecords++
      }
    } finally {
      context.restore()
      context.restore()
    }
    return { renderedRecords: this.renderedRecords, unsupportedRecords }
  }

  execute(command: MetafileCommand): void {
    const { rop2 } = this.state
    // While a path is open, lines and figures only add to it and have no pixels to combine.
    // Commands that paint a finished path count as shapes in either case.
    const isShape = PATH_PAINTS.has(command.kind) || (!this.path.open && COMBINED.has(command.kind))
    if (isShape && (rop2 !== COPY_PEN || this.isStencil(command))) this.drawWithRop2(rop2, command)
    else this.dispatch(command)
    // Must come after the drawing, since isStencil needs the mode of the shape before this one.
    if (isShape) this.lastRop2 = rop2
  }

  /**
   * Colour runs within an outline are often drawn by XOR, the outline in black, and the same run once more, which leaves it
   * within the outline only. That one needs hard edges, too.
   */
  private isStencil({ kind }: MetafileCommand): boolean {
    // The first component above zero being the fourth means that red, green and blue are 0 and
    // alpha isn't: [0, 0, 0, 255] gives 3.
    const { brush, pen } = this.state
    const isBlack =
      brush.kind === 'brush' && brush.style === 0 && parseRgbColor(brush.color).findIndex((one) => one > 0) === 3
    return this.lastRop2 === XOR && !BASED_ON_PIXELS.has(kind) && isBlack && pen.width <= 1
  }

  private dispatch(command: MetafileCommand): void {
    // Mapping commands are taken first. The figure is then cut off, because its last point was
    // placed under the old mapping.
    if (applyMetafileMappingCommand(this.state, command, this.document)) {
      this.path.hasFigure = false
      return
    }
    switch (command.kind) {
      case 'group':
        return this.runGroup(command)
      case 'noop':
      case 'unsupported':
      case 'encoded-bitmap':
        return
      case 'create-object':
      case 'select-object':
      case 'delete-object':
      case 'set-palette-entries':
        return this.changeObjects(command)
      case 'reset-clip':
      case 'intersect-clip-rect':
      case 'exclude-clip-rect':
      case 'offset-clip':
      case 'select-clip-region':
      case 'select-clip-object':
      case 'select-clip-path':
      case 'select-clip-vector-path':
        return applyClipCommand(this, command)
      default:
        // changeState answers false for a command that it doesn't know, and that one must be a
        // drawing.
        if (!this.changeState(command as StateCommand)) this.draw(command)
    }
  }

  private draw(command: MetafileCommand): void {
    // The clip is brought up to date here alone, so a run of clip commands without drawing between
    // them costs the canvas nothing.
    this.syncClip()
    switch (command.kind) {
      case 'draw-vector-path':
      case 'paint-ellipse':
      case 'paint-angle-arc':
      case 'fill-rects':
      case 'clear':
        return drawVector(this, command)
      case 'paint-region':
        return this.paintRegion(command, command.rects)
      case 'paint-region-object': {
        const region = this.objects.get(command.regionHandle)
        // A handle that is unknown or names another kind of object paints nothing.
        return region?.kind === 'region' ? this.paintRegion(command, region.rects) : undefined
      }
      case 'text':
        return drawText(this, command)
      case 'draw-string':
        return drawString(this, command)
      case 'draw-driver-string':
        return drawDriverString(this, command)
      case 'bitmap':
        return drawBitmap(this, command)
      case 'nested-metafile':
        return drawNestedMetafile(this, command)
      case 'embedded-metafile':
        return drawEmbeddedMetafile(this, command)
      default:
        return drawShape(this, command as Parameters<typeof drawShape>[1])
    }
  }

  private runGroup({ commands, graphicsMode }: GroupCommand): void {
    const run = (): void => {
      for (const command of commands) this.execute(command)
    }
    // The state is handed over as a function because a restore inside the group replaces
    // this.state.
    if (graphicsMode === 'emf-plus') withMetafileGraphicsMapping(() => this.state, this.emfPlusScope, run)
    else run()
  }

  /** Plays a picture that this one holds, within the same number of records. */
  playNested(document: MetafileDocument, context: SurfaceContext, width: number, height: number): void {
    // run clears the whole area of its context first, so a nested picture needs a surface of its
    // own. The clear background lets the outer picture show through.
    const options = { ...this.options, width, height, backgroundColor: 'rgba(0, 0, 0, 0)' }
    new MetafileCanvasRenderer(document, context, width, height, options, this.nestingDepth + 1, this.budget).run()
  }

  // Mapping

  readonly map = (point: Point): Point => this.mapWithWorld(point, this.state.world)

  mapWithWorld(point: Point, world: Matrix): Point {
    const mode = this.emfPlusScope.active ? 'emf-plus' : 'gdi'
    return this.project(mapMetafilePoint(this.state, point, world, mode))
  }

  /**
   * Goes from device units to canvas pixels. Bit 1 of the layout mirrors x: on a canvas 100 wide,
   * 30 becomes 70.
   */
  private project({ x, y }: Point): Point {
    const mapped = (x - this.deviceOrigin.x) * this.deviceScale.width
    const place = {
      x: this.state.layoutMode & 1 ? this.width - mapped : mapped,
      y: (y - this.deviceOrigin.y) * this.deviceScale.height,
    }
    const { pixelOffset: offset } = this
    if (offset === undefined) return place
    // Rounds to the nearest whole pixel plus the offset: 10.3 becomes 10 with offset 0 and 10.5
    // with offset 0.5.
    return { x: Math.round(place.x - offset) + offset, y: Math.round(place.y - offset) + offset }
  }

  /** The rectangle between the images of two opposite corners. */
  readonly mapRect = ({ left, top, right, bottom }: Rect): Rect =>
    rectBetween(this.map({ x: left, y: top }), this.map({ x: right, y: bottom }))

  readonly mapDeviceRect = ({ left, top, right, bottom }: Rect): Rect =>
    rectBetween(this.project({ x: left, y: top }), this.project({ x: right, y: bottom }))

  mappedVector(x: number, y: number, world = this.state.world): Point {
    // Taking away the image of the origin leaves the direction and length of the vector, free of
    // any shift in the mapping.
    const origin = this.mapWithWorld({ x: 0, y: 0 }, world)
    const end = this.mapWithWorld({ x, y }, world)
    return { x: end.x - origin.x, y: end.y - origin.y }
  }

  /** Pixels for each logical unit along both axes. */
  logicalScale(world = this.state.world): Size {
    const across = this.mappedVector(1, 0, world)
    const down = this.mappedVector(0, 1, world)
    return { width: Math.hypot(across.x, across.y), height: Math.hypot(down.x, down.y) }
  }

  get fillRule(): CanvasFillRule {
    // Mode 1 fills by alternation, so overlapping parts of a polygon become holes; any other mode
    // fills them.
    return this.state.polyFillMode === 1 ? 'evenodd' : 'nonzero'
  }

  // State

  private changeState(command: StateCommand): boolean {
    const { state } = this
    switch (command.kind) {
      case 'save':
        // The copy is shallow. Values that the state holds are shared with the saved copies, so a
        // setting must be replaced and not changed in place. Palettes are the exception: new
        // entries go into the shared object and outlast a restore.
        this.stack.push({ ...state })
        return true
      case 'restore': {
        const count = metafileRestoreCount(command.relative, this.stack.length)
        // Has to return here, since splice(-0) would empty the whole stack.
        if (count === 0) return true
        // Drops the last count states and goes on with the deepest of them. With three saved and a
        // count of 2, the second becomes current and the first stays on the stack.
        this.state = this.stack.splice(-count)[0]!
        this.path.hasFigure = false
        // The smoothing is the one setting from the state that the canvas gets ahead of drawing,
        // so it's put back at once. The clip follows in syncClip.
        this.applySettings()
        return true
      }
      case 'set-background-color':
        state.backgroundColor = command.color
        return true
      case 'set-background-mode':
        state.backgroundMode = command.mode
        return true
      case 'set-text-color':
        state.textColor = command.color
        return true
      case 'set-text-align':
        state.textAlign = command.align
        return true
      case 'set-text-character-extra':
        state.textCharacterExtra = command.extra
        return true
      case 'set-text-justification':
        state.textBreakExtra = command.breakExtra
        state.textBreakCount = command.breakCount
        return true
      case 'set-poly-fill-mode':
        state.polyFillMode = command.mode
        return true
      case 'set-rop2':
        state.rop2 = command.mode
        return true
      case 'set-stretch-mode':
        state.stretchMode = command.mode
        // The file's stretch mode has a say only where the caller left the smoothing open.
        if (this.options.imageSmoothing === undefined) this.setSmoothing(command.mode === HALFTONE)
        return true
      case 'set-color-adjustment':
        state.colorAdjustment = command.adjustment
        return true
      case 'set-layout':
        state.layoutMode = command.mode
        return true
      case 'set-arc-direction':
        state.arcDirection = command.direction
        return true
      case 'set-miter-limit':
        // The canvas ignores limits of zero or less and would keep its old one. reachOf counts on
        // this value, too.
        state.miterLimit = Math.max(1, command.limit)
        return true
      case 'set-line-cap':
        state.lineCap = command.cap
        return true
      case 'set-line-join':
        state.lineJoin = command.join
        return true
      case 'set-brush-origin':
        state.brushOrigin = command.point
        return true
      case 'set-image-smoothing': {
        const quality = command.mode === 1 ? 'low' : [2, 6, 7].includes(command.mode) ? 'high' : 'medium'
        state.smoothing = { enabled: command.mode !== 5, quality }
        this.applySettings()
        return true
      }
      case 'set-compositing-mode':
        state.compositingMode = command.mode === 1 ? 'copy' : 'source-over'
        return true
      default:
        return false
    }
  }

  private setSmoothing(enabled: boolean): void {
    this.state.smoothing = { enabled, quality: enabled ? 'high' : 'low' }
    this.applySettings()
  }

  /** What the canvas forgets when its clip changes. */
  private applySettings(): void {
    const { context, state } = this
    context.imageSmoothingEnabled = state.smoothing.enabled
    context.imageSmoothingQuality = state.smoothing.quality
  }

  /** A canvas can only narrow its clip; for a wider one it goes back to where it had none. */
  private syncClip(): void {
    const { context, appliedClip, surfaceRect } = this
    const { clipOperations } = this.state
    // Compares the lists themselves and not their content. A clip command therefore has to put a
    // new list into the state; one changed in place would go unnoticed.
    if (clipOperations === appliedClip) return
    // True when the applied list is the beginning of the wanted one. From [a, b] to [a, b, c] only
    // c is added; from [a, b] to [a] the clip is rebuilt, because place 1 no longer matches.
    const isNarrower = appliedClip.every((operation, index) => clipOperations[index] === operation)
    if (!isNarrower) {
      // Goes back to the inner save of run, and saves again at once so that the next rebuild and
      // the final restores find their level. Fill and stroke settings are lost with it, so they
      // have to be made after this step.
      context.restore()
      context.save()
      this.applySettings()
    }
    for (const operation of clipOperations.slice(isNarrower ? appliedClip.length : 0)) {
      context.clip(...clipPath(operation, surfaceRect))
    }
    this.appliedClip = clipOperations
  }

  // Objects

  private objectOf(handle: number): TableObject | undefined {
    // Stock objects come first; a table entry under the same handle would not be seen.
    return (metafileStockObject(handle) as TableObject | undefined) ?? this.objects.get(handle)
  }

  private changeObjects(
    command: CommandOf<'create-object'> | CommandOf<'select-object'> | CommandOf<'set-palette-entries'>,
  ): void {
    switch (command.kind) {
      case 'create-object':
        // The table gets a copy, so a later change of palette entries doesn't reach into the
        // document, which may be played again.
        this.objects.set(command.handle, { ...command.object })
        return
      case 'delete-object':
        // A deleted object that is still selected stays usable, as the state refers to the object
        // and not to its handle.
        this.objects.delete(command.handle)
        return
      case 'select-object': {
        const object = this.objectOf(command.handle)
        // The kind of the object decides which selection changes. An unknown handle, or a kind
        // that can't be selected, changes nothing.
        if (object?.kind === 'pen') this.state.pen = object
        else if (object?.kind === 'brush' || object?.kind === 'pattern-brush') this.state.brush = object
        else if (object?.kind === 'font') this.state.font = object
        else if (object?.kind === 'palette') this.state.palette = object
        return
      }
      case 'set-palette-entries':
        return this.changePalette(command)
    }
  }

  private changePalette({ handle, start, entries, size }: CommandOf<'set-palette-entries'>): void {
    const object = handle === undefined ? undefined : this.objects.get(handle)
    // Without a handle the selected palette is meant. A handle of something else gives undefined,
    // and the command is passed over.
    const palette = handle === undefined ? this.state.palette : object?.kind === 'palette' ? object : undefined
    if (!palette) return
    // The array may still be the one that the document holds, as the table copies objects one
    // level deep. Changes therefore go into a new array.
    const changed = [...palette.entries]
    if (size !== undefined) {
      const count = Math.min(size, MAX_PALETTE)
      // A palette that grows is filled up with black; a smaller size cuts it off below. Resizing
      // two entries to 4 adds two black ones.
      while (changed.length < count) changed.push('rgb(0, 0, 0)')
      changed.length = count
    }
    entries.forEach((color, index) => {
      // Entries past the largest palette are dropped, so a huge start can't make the array grow
      // without bound.
      if (start + index < MAX_PALETTE) changed[start + index] = color
    })
    palette.entries = changed
  }

  // Regions and raster operations

  private paintRegion(command: RegionCommand, rects: readonly Rect[]): void {
    const { context, state, paints } = this
    const { operation, frame, brushHandle } = command
    const mapped = rects.map(this.mapRect)
    const fill = ({ left, top, right, bottom }: Rect): void =>
      context.fillRect(left, top, Math.max(0, right - left), Math.max(0, bottom - top))
    if (operation === 'invert') {
      // The difference from white inverts a channel: 60 becomes 195. The mode has to go back to
      // source-over, or what is drawn next would be inverted as well.
      context.globalCompositeOperation = 'difference'
      context.fillStyle = 'white'
      mapped.forEach(fill)
      context.globalCompositeOperation = 'source-over'
      return
    }
    // A region may name its own brush, which serves for this command without being selected.
    const brush = brushHandle === undefined ? state.brush : this.objectOf(brushHandle)
    if (brush?.kind !== 'brush' && brush?.kind !== 'pattern-brush') return
    const style = paints.brushStyle(brush)
    if (style === undefined) return
    context.fillStyle = style
    if (operation !== 'frame' || !frame) return mapped.forEach(fill)
    const scale = this.logicalScale()
    for (const rect of mapped) {
      const { left, top, right, bottom } = rect
      // The border is at least one pixel wide and at most half the rectangle, where both sides
      // meet. A frame width of 3 under a scale of 2 gives 6 pixels.
      const x = Math.min((right - left) / 2, Math.max(1, frame.width * scale.width))
      const y = Math.min((bottom - top) / 2, Math.max(1, frame.height * scale.height))
      fill({ ...rect, bottom: top + y })
      fill({ ...rect, top: bottom - y })
      // The upright strips leave out the corners that the strips above and below have covered, so
      // a translucent brush isn't laid on twice.
      fill({ left, top: top + y, right: left + x, bottom: bottom - y })
      fill({ left: right - x, top: top + y, right, bottom: bottom - y })
    }
  }

  patternBlt(command: CommandOf<'pat-blt'>): void {
    drawPatternBlt(this, command)
  }

  /**
   * The pixels that a shape can change; all of them where that isn't known before. Transparent colour runs are often
   * written as hundreds of small shapes.
   */
  private reachOf(command: MetafileCommand): Rect {
    const { state, surfaceRect } = this
    const reach = (points: readonly Point[]): Rect => {
      const [x, y] = [points.map((point) => point.x), points.map((point) => point.y)]
      const scale = this.logicalScale()
      // The margin around the points follows from this width. A pen of 4 pixels with a miter limit
      // of 10 reaches 20 pixels from its line, and two more allow for smoothing and rounding. Too
      // small a margin would leave parts of the shape outside the combination.
      const penWidth = Math.max(1, (state.pen.width * (scale.width + scale.height)) / 2)
      // Corners of lines may be pointed.
      const margin = 2 + (penWidth * Math.max(2, state.miterLimit)) / 2
      // Folded rather than spread into Math.min, since a very long list of points could exceed the
      // number of arguments a call may have. No points at all give an empty area, with left at
      // Infinity and right at -Infinity.
      const least = (values: readonly number[]) => values.reduce((a, b) => Math.min(a, b), Infinity)
      const most = (values: readonly number[]) => values.reduce((a, b) => Math.max(a, b), -Infinity)
      return {
        left: Math.max(0, Math.floor(least(x) - margin)),
        top: Math.max(0, Math.floor(least(y) - margin)),
        right: Math.min(surfaceRect.right, Math.ceil(most(x) + margin)),
        bottom: Math.min(surfaceRect.bottom, Math.ceil(most(y) + margin)),
      }
    }
    switch (command.kind) {
      case 'polygon':
        return reach(command.points.map(this.map))
      case 'poly-polygon':
        return reach(command.polygons.flat().map(this.map))
      case 'rectangle':
      case 'ellipse':
      case 'round-rectangle': {
        const { left, top, right, bottom } = this.mapRect(command.rect)
        return reach([
          { x: left, y: top },
          { x: right, y: bottom },
        ])
      }
      default:
        return surfaceRect
    }
  }

  /**
   * Combines the pixels of a shape with what was there. They belong to it or don't: what is smoothed at its edges would turn
   * into other colours.
   */
  private drawWithRop2(code: number, command: MetafileCommand): void {
    if (code === NO_OPERATION) return
    const { state, context } = this
    // An area that is empty, or has NaN in its sides, can't be read as pixels, so the command is
    // drawn in the ordinary way.
    const area = this.reachOf(command)
    // Beside the picture nothing can be seen.
    if (!(area.left < area.right && area.top < area.bottom)) return this.dispatch(command)
    // Where the pixels can't be had and strict is off, before is undefined and the shape is drawn
    // as if the mode were plain copying.
    const before = exceedsBitmapLimits(this.width, this.height, this.limits)
      ? this.refuse('ROP2 surface exceeds configured pixel limit')
      : this.readPixels(area)
    const isAlone = before && !BASED_ON_PIXELS.has(command.kind)
    if (isAlone) {
      // Empties the area so that what is there afterwards is the shape alone. putImageData
      // replaces pixels whatever the clip, and the old ones wait in before. Fills that start from
      // existing pixels can't work on an empty area and keep theirs.
      context.putImageData(new ImageData(before.width, before.height), area.left, area.top)
      // Lines and hollow figures are laid through the middles of pixels, where a line one pixel
      // wide covers a single row. Filled ones end on the borders between pixels, so neighbours
      // neither overlap nor leave a gap.
      const isArea = !LINES.has(command.kind) && !(state.brush.kind === 'brush' && state.brush.style === 1)
      this.pixelOffset = isArea ? 0 : 0.5
    }
    // The shape is drawn by plain copying, and the mode does its work below. The finally block
    // brings back the mode and the free placing of points even when drawing throws.
    state.rop2 = COPY_PEN
    try {
      this.dispatch(command)
    } finally {
      this.state.rop2 = code
      this.pixelOffset = undefined
    }
    const after = before && this.readPixels(area)
    if (!after) return
    const combine = evaluateRop2(code)
    const was = new Uint32Array(before.data.buffer)
    const is = new Uint32Array(after.data.buffer)
    for (let pixel = 0; pixel < is.length; pixel++) {
      const index = pixel * 4
      // A shape drawn alone owns the pixels that it covers by more than half. For the others, a
      // pixel belongs to it if its value has changed.
      if (isAlone ? after.data[index + 3]! <= 128 : was[pixel] === is[pixel]) continue
      // Where nothing was drawn there is paper.
      if (before.data[index + 3] === 0) before.data.fill(255, index, index + 3)
      for (let channel = index; channel < index + 3; channel++) {
        // An inverted byte may come out negative, and the clamped array would turn it into 0. The
        // mask keeps the low eight bits: ~60 is -61, which becomes 195.
        before.data[channel] = combine(after.data[channel]!, before.data[channel]!) & 255
      }
      before.data[index + 3] = isAlone ? 255 : Math.max(after.data[index + 3]!, before.data[index + 3]!)
    }
    // Writes back the whole area, which also returns the old pixels around the shape that were
    // cleared before.
    context.putImageData(before, area.left, area.top)
  }

  /** Leaves a drawing out, or ends everything where the caller wants all or nothing. */
  refuse(message: string, offset = 0): undefined {
    if (this.options.strict) throw new MetafileParseError(message, offset, 'limit-exceeded')
  }

  readPixels({ left, top, right, bottom }: Rect): ImageData | undefined {
    try {
      // Throws, for example, when the canvas holds an image from another origin. Without strict,
      // the caller then goes on without the pixels.
      return this.context.getImageData(left, top, right - left, bottom - top)
    } catch (error) {
      if (this.options.strict) throw error
      return undefined
    }
  }

  createSurface(width: number, height: number): MetafileSurface {
    return (this.options.createCanvas ?? createSurface)(width, height)
  }
}

/**
 * A mapping that mirrors or turns can swap the corners, so the sides are put in order.
 */
const rectBetween = (a: Point, b: Point): Rect => normalizeRect({ left: a.x, top: a.y, right: b.x, bottom: b.y })
