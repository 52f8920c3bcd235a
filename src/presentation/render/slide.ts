import type { PptxElement, PptxSlide, PptxTextElement } from '../model'
import { backgroundOf, renderBackground } from './background'
import { isPainted } from './paint/colors'
import { renderElement } from './elements/element'
import type { SlideTarget } from './links'
import { classOf, createNode, px, setFacts, setStyles } from './nodes'
import { addFallback } from './paint/picture-fill'
import type { SlideContext } from './rendering'
import { applySlideDataset } from './slide-facts'
import type { PartCache } from './source'
import './slide.css'

export interface SlideOptions {
  readonly slideSize: { readonly width: number; readonly height: number }
  readonly parts: PartCache
  /** The place among the shown slides, and in the deck. */
  readonly index: number
  readonly sourceIndex?: number
  /** What the deck's first slide is numbered; 1 without it. */
  readonly firstSlideNumber?: number
  /** The shown slides, to which links and jumps lead. */
  readonly targets?: readonly SlideTarget[]
  readonly media?: SlideContext['media']
  readonly ideographLanguage?: string
  readonly fieldDate?: Date
  readonly fieldDateLocale?: string
  readonly fieldDateTimeZone?: string
  readonly document?: Document
  /** What an empty placeholder asks for, while people edit. */
  readonly promptOf?: (element: PptxElement) => string | undefined
  /** Prompts may have changed when this has. */
  readonly promptKey?: unknown
}

interface Painted {
  readonly slide: PptxSlide
  readonly background: string
  readonly nodes: ReadonlyMap<PptxElement, HTMLElement>
  readonly byId: ReadonlyMap<string, PptxElement>
}

/**
 * A slide in the page. `update` shows the next state of the slide: elements whose records stayed the same or only moved
 * keep their nodes, so that an edit costs what it changed.
 */
export class RenderedSlide {
  readonly node: HTMLElement
  private readonly content: HTMLElement
  private readonly pending: Promise<unknown>[] = []
  private painted: Painted | undefined

  constructor(
    slide: PptxSlide,
    private options: SlideOptions,
  ) {
    const document = options.document ?? globalThis.document
    this.node = createNode(document, 'section', 'slide')
    this.content = createNode(document, 'div', 'slide-content')
    this.node.append(this.content)
    this.update(slide)
  }

  /** Resolves when all pictures are there. */
  async ready(): Promise<void> {
    // Pictures may ask for more, such as those that stand in for others.
    while (this.pending.length > 0) await Promise.all(this.pending.splice(0))
  }

  /** The node of an element of the slide. */
  elementNode(elementId: string): HTMLElement | undefined {
    const element = this.painted?.byId.get(elementId)
    return element && this.painted!.nodes.get(element)
  }

  update(slide: PptxSlide, options: SlideOptions = this.options): void {
    const isMoved = options !== this.options && !sameContext(options, this.options)
    this.options = options
    const { slideSize, index, sourceIndex = index } = options
    const context = this.context(slide)
    const before = isMoved ? undefined : this.painted
    if (before?.slide === slide) return
    setStyles(this.node, { width: px(slideSize.width), height: px(slideSize.height) })
    for (const name of Object.keys(this.node.dataset)) delete this.node.dataset[name]
    applySlideDataset(this.node, slide, index, sourceIndex)
    this.node.id = options.targets?.[index]?.id ?? `qrn-kit-pptx-slide-${index + 1}`
    this.node.classList.toggle(classOf('slide-error'), slide.loadError !== undefined)
    if (slide.loadError) {
      setFacts(this.node, { slideRenderErrorMessage: slide.loadError })
      return this.showFailure(context, 'Slide unavailable', slide.loadError)
    }
    try {
      this.draw(context, slide, before)
    } catch (error) {
      // One slide that can't be drawn takes no others along.
      console.error(error)
      this.node.classList.add(classOf('slide-error'))
      const message = error instanceof Error ? error.message : `${error}`
      setFacts(this.node, { slideRenderError: true, slideRenderErrorMessage: message })
      this.showFailure(context, `Slide ${index + 1} failed to render`, message)
    }
  }

  private showFailure(context: SlideContext, title: string, message: string): void {
    this.painted = undefined
    this.content.replaceChildren()
    addFallback(context, this.content, 'slide', title, message)
  }

  private draw(context: SlideContext, slide: PptxSlide, before: Painted | undefined): void {
    const fill = backgroundOf(slide)
    const background = JSON.stringify(fill)
    if (before?.background !== background) {
      this.node.querySelector(':scope > .qrn-kit-pptx-slide-background')?.remove()
      this.node.prepend(renderBackground(context, fill))
    }
    const nodes = new Map<PptxElement, HTMLElement>()
    const byId = new Map<string, PptxElement>()
    for (const element of slide.elements) {
      const isFirst = !byId.has(element.id)
      if (isFirst) byId.set(element.id, element)
      const known = before?.nodes.get(element) ?? (isFirst ? movedNode(before, element) : undefined)
      nodes.set(element, known ?? this.paint(context, element))
    }
    replaceChildren(this.content, [...nodes.values()])
    this.painted = { slide, background, nodes, byId }
  }

  private context(slide: PptxSlide): SlideContext {
    const { options } = this
    const { index, sourceIndex = index, firstSlideNumber = 1, document = globalThis.document } = options
    return {
      document,
      parts: options.parts,
      pending: this.pending,
      slideSize: options.slideSize,
      slidePath: slide.path ?? '',
      slideNumber: firstSlideNumber + sourceIndex,
      slideIndex: index,
      slideTargets: options.targets,
      fieldDate: options.fieldDate,
      fieldDateLocale: options.fieldDateLocale,
      fieldDateTimeZone: options.fieldDateTimeZone,
      media: options.media ?? 'player',
      ideographLanguage: options.ideographLanguage,
    }
  }

  private paint(context: SlideContext, element: PptxElement): HTMLElement {
    const node = renderElement(context, element)
    const prompt = element.type === 'text' && isEmptyText(element) ? this.options.promptOf?.(element) : undefined
    if (prompt && element.type === 'text') showPrompt(node, element, prompt)
    const showsBackground = (element.type === 'shape' || element.type === 'text') && element.useBackgroundFill
    if (showsBackground && !((element.rotation ?? 0) % 360) && !element.flipH && !element.flipV) {
      this.showBackground(node, element)
    }
    return node
  }

  /** Shapes can be windows to the background, whatever lies between. */
  private showBackground(node: HTMLElement, { x, y }: PptxElement): void {
    const background = this.node.querySelector(':scope > .qrn-kit-pptx-slide-background')
    if (!background) return
    const { slideSize } = this.options
    const window = createNode(node.ownerDocument, 'div', 'background-window')
    const copy = background.cloneNode(true) as HTMLElement
    setStyles(copy, {
      inset: 'auto',
      left: px(-x),
      top: px(-y),
      width: px(slideSize.width),
      height: px(slideSize.height),
    })
    window.append(copy)
    node.prepend(window)
    setFacts(node, { useBackgroundFill: true })
  }
}

/** The node of an element that has another place since, and is the same otherwise. */
function movedNode(painted: Painted | undefined, element: PptxElement): HTMLElement | undefined {
  const before = painted?.byId.get(element.id)
  const node = before && painted!.nodes.get(before)
  if (!node || ('useBackgroundFill' in element && element.useBackgroundFill)) return undefined
  const names = Object.keys(element) as (keyof PptxElement)[]
  const isSame = (name: keyof PptxElement) => name === 'x' || name === 'y' || element[name] === before[name]
  if (names.length !== Object.keys(before).length || !names.every(isSame)) return undefined
  setStyles(node, { left: px(element.x), top: px(element.y) })
  return node
}

const isEmptyText = ({ paragraphs }: PptxTextElement): boolean =>
  paragraphs.every(({ runs }) => runs.every(({ text, math }) => text === '' && !math))

/** The prompt stands beside the text, not in it: what people type is theirs alone. */
function showPrompt(node: HTMLElement, { paragraphs, defaultRunStyle }: PptxTextElement, prompt: string): void {
  const paragraph = node.querySelector<HTMLElement>('p')
  if (!paragraph) return
  node.classList.add(classOf('has-prompt'))
  setFacts(paragraph, { prompt })
  // In the colour of what is typed there, so that it can be read on every background.
  const { color, fillGradient } = paragraphs[0]?.endRunStyle ?? defaultRunStyle ?? {}
  const shown = fillGradient?.stops.at(fillGradient.stops.length / 2)?.color ?? color
  if (isPainted(shown)) paragraph.style.color = shown
  setFacts(node, { placeholderPrompt: true })
}

/** Numbers, links and dates in a slide's text depend on these. */
const sameContext = (a: SlideOptions, b: SlideOptions): boolean =>
  a.index === b.index &&
  a.sourceIndex === b.sourceIndex &&
  a.firstSlideNumber === b.firstSlideNumber &&
  a.media === b.media &&
  a.ideographLanguage === b.ideographLanguage &&
  a.parts === b.parts &&
  a.slideSize.width === b.slideSize.width &&
  a.slideSize.height === b.slideSize.height &&
  a.targets?.length === b.targets?.length &&
  a.promptKey === b.promptKey &&
  a.fieldDate?.getTime() === b.fieldDate?.getTime()

/** Puts the nodes in order and moves only those that aren't in their place: moved players would begin anew. */
function replaceChildren(parent: HTMLElement, nodes: readonly HTMLElement[]): void {
  const kept = new Set<Node>(nodes)
  for (const child of Array.from(parent.childNodes)) if (!kept.has(child)) child.remove()
  nodes.forEach((node, i) => {
    if (parent.childNodes[i] !== node) parent.insertBefore(node, parent.childNodes[i] ?? null)
  })
}
