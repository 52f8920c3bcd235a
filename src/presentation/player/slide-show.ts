import { shallowReactive } from 'vue'
import { paragraphText, type PptxDocument, type PptxSlide } from '../model'
import { type ShownSlide, type SlideJump, slideShowSlides } from '../render'
import type { InkStroke, SlidePoint } from './ink'
import { type ShowAction, slideShowKeyAction, slideShowKeyTool, type ShowTool } from './keys'
import { startPlaying } from './media'
import { timelineOf } from './steps'

export interface SlideShowOptions {
  readonly deck: PptxDocument
  /** The place in the deck of the slide to begin with. */
  readonly startIndex?: number
  /** Called with the place in the deck of every slide that the show reaches. */
  readonly onSlide?: (index: number) => void
  readonly onEnd: () => void
}

export interface SlideShowState {
  /** Hidden ones are left out, but for one that a link has led to. */
  slides: readonly ShownSlide[]
  /** The place among the shown slides; one past the last is the end of the show. */
  position: number
  /** Clicks that the slide has had. */
  step: number
  blackout: 'black' | 'white' | undefined
  tool: ShowTool
  isOverviewOpen: boolean
  /** Slides don't go on by themselves. */
  isPaused: boolean
  laser: SlidePoint | undefined
  /** The slide is shown twice as large around this place of it, in shares of its size. */
  zoomedAt: SlidePoint | undefined
}

/** One of the places where the slide is seen: the presenter's screen, or that of the audience. */
export interface SlideShowView {
  /** Plays the effects that a click on the element starts. False when there are none. */
  trigger(elementId: string): boolean
  /** The films and sounds of the slide, or that in the element. */
  players(elementId?: string): readonly HTMLMediaElement[]
}

/** Digits typed longer ago than this don't belong to a slide number any more. */
const TYPING_TIME = 1800

/** A running slide show: what is shown, and everything that keys and clicks do. All its views follow `state`. */
export class SlideShow {
  readonly state: SlideShowState = shallowReactive<SlideShowState>({
    slides: [],
    position: 0,
    step: 0,
    blackout: undefined,
    tool: 'pointer',
    isOverviewOpen: false,
    isPaused: false,
    laser: undefined,
    zoomedAt: undefined,
  })
  /** Strokes by the place of their slide in the deck. */
  readonly ink = shallowReactive(new Map<number, readonly InkStroke[]>())
  readonly views = new Set<SlideShowView>()
  readonly startedAt = Date.now()
  /** How the slide comes: the first one and those that follow play their transitions, those before are just there. */
  arrival: 'opening' | 'next' | 'back' = 'opening'
  private readonly planned: readonly ShownSlide[]
  private digits = ''
  private typedAt = -Infinity

  constructor(private readonly options: SlideShowOptions) {
    const { deck, startIndex = 0 } = options
    this.planned = slideShowSlides(deck)
    this.state.slides = this.planned
    const first = this.slides.findIndex(({ sourceIndex }) => sourceIndex >= startIndex)
    this.state.position = first < 0 ? Math.max(0, this.slides.length - 1) : first
    this.report()
  }

  get slides(): readonly ShownSlide[] {
    return this.state.slides
  }

  get current(): ShownSlide | undefined {
    return this.slides[this.state.position]
  }

  get isAtEnd(): boolean {
    return this.state.position >= this.slides.length
  }

  /** Milliseconds after which a slide goes on by itself; the file may say that all wait for clicks. */
  private timeOf(shown: { readonly slide: PptxSlide } | undefined): number | undefined {
    return this.options.deck.slideShow?.useTimings === false ? undefined : shown?.slide.transition?.advanceAfterMs
  }

  get advanceAfterMs(): number | undefined {
    return this.timeOf(this.current)
  }

  /** Some slides go on by themselves. */
  get isTimed(): boolean {
    return this.slides.some((shown) => this.timeOf(shown) !== undefined)
  }

  private get isLooping(): boolean {
    const settings = this.options.deck.slideShow
    return settings?.loop === true || settings?.mode === 'kiosk'
  }

  private clicksOf(position: number): number {
    const slide = this.slides[position]?.slide
    return slide ? timelineOf(slide).clicks.length : 0
  }

  next(): void {
    const { state } = this
    if (state.blackout) return this.setBlackout(undefined)
    if (this.isAtEnd) return this.options.onEnd()
    if (state.step < this.clicksOf(state.position)) state.step += 1
    else if (state.position === this.slides.length - 1 && this.isLooping) this.goTo(0)
    else this.goTo(state.position + 1)
  }

  endShow(): void {
    this.options.onEnd()
  }

  /** Something plays on the slide that comes to an end. */
  get isFilmRunning(): boolean {
    return [...this.views].some((view) => view.players().some(({ paused, ended, loop }) => !paused && !ended && !loop))
  }

  previous(): void {
    const { state } = this
    if (state.blackout) return this.setBlackout(undefined)
    if (state.step > 0) state.step -= 1
    else if (state.position > 0) this.goTo(state.position - 1, this.clicksOf(state.position - 1), 'back')
  }

  /** Shows a slide by its place in the show, after that many of its clicks. */
  goTo(position: number, step = 0, arrival: 'next' | 'back' = 'next'): void {
    const { state } = this
    const wanted = this.slides[Math.max(0, position)]
    // A hidden slide is there for those who followed the link, and not when the show comes by again.
    if (!wanted || this.planned.includes(wanted)) state.slides = this.planned
    this.arrival = arrival
    state.position = wanted ? this.slides.indexOf(wanted) : this.slides.length
    state.step = step
    state.blackout = undefined
    state.isOverviewOpen = false
    state.laser = undefined
    state.zoomedAt = undefined
    this.report()
  }

  /** Shows a slide by its place in the deck; false when the show leaves it out. */
  goToSource(sourceIndex: number): boolean {
    const position = this.slides.findIndex((one) => one.sourceIndex === sourceIndex)
    if (position >= 0) this.goTo(position)
    return position >= 0
  }

  /** Goes to a slide beside this one in the show, where hidden ones don't count. */
  jump(to: SlideJump): void {
    const { position } = this.state
    const last = this.slides.length - 1
    this.goTo({ first: 0, last, next: Math.min(position + 1, last), previous: Math.max(0, position - 1) }[to])
  }

  /** Shows what a link leads to, which may be a slide that the show leaves out. */
  followLink(sourceIndex: number): void {
    const slide = this.options.deck.slides[sourceIndex]
    if (!slide || this.goToSource(sourceIndex)) return
    const after = this.planned.findIndex((one) => one.sourceIndex > sourceIndex)
    const place = after < 0 ? this.planned.length : after
    this.state.slides = this.planned.toSpliced(place, 0, { slide, sourceIndex })
    this.goTo(place)
  }

  /** Starts what a click on an element starts, in all views at once. False when that is nothing. */
  press(elementId: string): boolean {
    const views = [...this.views]
    if (views.map((view) => view.trigger(elementId)).includes(true)) return true
    const players = views.flatMap((view) => view.players(elementId))
    const leading = players.find(({ muted }) => !muted) ?? players[0]
    if (!leading) return false
    const { paused, currentTime } = leading
    for (const player of players) {
      if (!paused) player.pause()
      else {
        if (player !== leading) player.currentTime = currentTime
        startPlaying(player)
      }
    }
    return true
  }

  private report(): void {
    if (this.current) this.options.onSlide?.(this.current.sourceIndex)
  }

  setBlackout(color: SlideShowState['blackout']): void {
    this.state.blackout = color
  }

  run(action: ShowAction): void {
    const { state } = this
    switch (action) {
      case 'next':
        return this.next()
      case 'previous':
        return this.previous()
      case 'first':
        return this.goTo(0)
      case 'last':
        return this.goTo(this.slides.length - 1)
      case 'overview':
        state.isOverviewOpen = !state.isOverviewOpen
        return
      case 'black':
      case 'white':
        return this.setBlackout(state.blackout === action ? undefined : action)
      case 'end':
        if (state.isOverviewOpen) state.isOverviewOpen = false
        else if (state.zoomedAt) state.zoomedAt = undefined
        else this.options.onEnd()
    }
  }

  /** Everything that keys do in a show. Links and buttons that somebody went to by keys answer them first. */
  handleKey(event: KeyboardEvent): void {
    const { key, target } = event
    if (event.altKey || event.metaKey || event.defaultPrevented) return
    const pressed = key === 'Enter' && !this.typedDigits() ? 'a[href], button' : key === ' ' ? 'button' : undefined
    if (pressed && (target as Element | null)?.closest?.(pressed)) return
    const tool = event.ctrlKey ? slideShowKeyTool(key) : undefined
    if (tool) this.setTool(tool)
    else if (event.ctrlKey) return
    else if (/^\d$/.test(key)) this.typeDigit(key)
    else if (key === 'Enter' && this.typedDigits()) this.goToSource(Number(this.takeDigits()) - 1)
    else if (key === 'e' || key === 'E') this.eraseInk()
    else {
      const action = slideShowKeyAction(key)
      if (!action) return
      this.run(action)
    }
    event.preventDefault()
    event.stopPropagation()
  }

  toggleZoom(): void {
    this.state.zoomedAt = this.state.zoomedAt ? undefined : { x: 0.5, y: 0.5 }
  }

  private typedDigits(): string {
    return performance.now() - this.typedAt <= TYPING_TIME ? this.digits : ''
  }

  private takeDigits(): string {
    const typed = this.typedDigits()
    this.digits = ''
    return typed
  }

  private typeDigit(digit: string): void {
    this.digits = this.typedDigits() + digit
    this.typedAt = performance.now()
  }

  setTool(tool: ShowTool): void {
    this.state.tool = tool
    this.state.laser = undefined
  }

  addStroke(stroke: InkStroke): void {
    const index = this.current?.sourceIndex
    if (index !== undefined) this.ink.set(index, [...(this.ink.get(index) ?? []), stroke])
  }

  eraseInk(): void {
    if (this.current) this.ink.delete(this.current.sourceIndex)
  }
}

export const speakerNotesText = ({ notes = [] }: PptxSlide): string => notes.map(paragraphText).join('\n')
