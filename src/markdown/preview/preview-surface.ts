import { firstLetter, RIGHT_TO_LEFT } from '@/text/scripts'
import { createMarkdownRenderer, type MarkdownRenderer, type MarkdownRendererOptions } from '../render/renderer'
import { renderFrontMatterHtml } from '../render/front-matter-html'
import type { MarkdownStructure, SourceRange } from '../model'
import { taskLineAttribute } from '../render/task-lists'
import { sanitizeHtml, shownId } from './sanitize'

interface SectionPlace extends SourceRange {
  readonly line: number
  readonly lines: number
  readonly headings: readonly { readonly id: string; readonly line: number }[]
}

/** A line of the source and the height of the screen at which it is shown. */
interface ShownLine {
  readonly line: number
  readonly height: number
}

/** What the look of a section depends on, besides the link targets of the document. */
interface SectionLook {
  readonly text: string
  readonly headingIds: string
}

interface ShownSection extends SectionLook {
  readonly element: HTMLElement
  place: SectionPlace
  render: (() => void) | undefined
}

interface DescribedSection extends SectionLook {
  readonly place: SectionPlace
  readonly render: () => string
}

const looksLike = (one: SectionLook, other: SectionLook) =>
  one.text === other.text && one.headingIds === other.headingIds

/** A line's height before it is drawn, for the scroll bar. */
const estimatedLineHeight = 26
/** So many sections are drawn ahead while nothing else happens; of a longer text only what is looked at. */
const maxDrawnAhead = 200
/** With more sections, those out of sight aren't laid out with each letter that is typed. */
const MANY_SECTIONS = 200
/** In UTF-16 units. */
const LONG_PARAGRAPH = 50_000

/**
 * The rendered document inside an element. It is drawn in sections, each when it comes near the screen, and after an
 * edit only the sections that changed are drawn anew.
 */
export class PreviewSurface {
  private readonly root: HTMLElement
  private readonly observer: IntersectionObserver
  private renderer: MarkdownRenderer
  private options: MarkdownRendererOptions
  private sections: ShownSection[] = []
  private idle = 0
  private linkTargets = '{}'
  private tasksEnabled = false

  constructor(root: HTMLElement, options: MarkdownRendererOptions, scroller: HTMLElement | null = null) {
    this.root = root
    this.options = options
    this.renderer = createMarkdownRenderer(options)
    this.observer = new IntersectionObserver((entries) => this.drawVisible(entries), {
      root: scroller,
      rootMargin: '150% 0px',
    })
  }

  setOptions(options: MarkdownRendererOptions): void {
    this.options = options
    this.renderer = createMarkdownRenderer(options)
    this.clear()
  }

  show(source: string, structure: MarkdownStructure): void {
    const linkTargets = JSON.stringify(structure.references ?? {})
    if (linkTargets !== this.linkTargets) this.clear()
    this.linkTargets = linkTargets
    const wanted = this.describe(source, structure)
    this.root.classList.toggle('is-long', wanted.length > MANY_SECTIONS)
    const old = this.sections
    let head = 0
    while (head < old.length && head < wanted.length && looksLike(old[head]!, wanted[head]!)) head++
    let tail = 0
    while (
      tail < old.length - head &&
      tail < wanted.length - head &&
      looksLike(old.at(-1 - tail)!, wanted.at(-1 - tail)!)
    ) {
      tail++
    }
    const next = wanted.slice(head, wanted.length - tail).map((section) => this.createSection(section))
    const following = old[old.length - tail]?.element ?? null
    for (const { element } of old.slice(head, old.length - tail)) {
      this.observer.unobserve(element)
      element.remove()
    }
    // A section that takes the place of one on the screen is drawn at once, so that nothing flickers.
    for (const section of next) this.root.insertBefore(section.element, following)
    this.sections = [...old.slice(0, head), ...next, ...old.slice(old.length - tail)]
    for (const [index, section] of this.sections.entries()) section.place = wanted[index]!.place
    for (const section of next.slice(0, 3)) section.render?.()
    for (const section of next) if (section.render) this.observer.observe(section.element)
    this.drawAhead()
  }

  /** The drawn section that shows a place of the source. */
  sectionAt(
    offset: number,
  ): { readonly element: HTMLElement; readonly start: number; readonly end: number } | undefined {
    const section = this.sections.findLast(({ place }) => place.start <= offset) ?? this.sections[0]
    section?.render?.()
    return section && { element: section.element, ...section.place }
  }

  /** The place in the source of what is shown at a point of the screen; at least its line. */
  offsetAtPoint(clientX: number, clientY: number): number | undefined {
    const section = this.sections.findLast(({ element }) => element.getBoundingClientRect().top <= clientY)
    if (!section) return undefined
    const range = document.caretRangeFromPoint?.(clientX, clientY)
    const { place, text, element } = section
    if (range?.startContainer instanceof Text && element.contains(range.startContainer)) {
      const { data } = range.startContainer
      const found = text.indexOf(data.trim())
      if (data.trim() && found >= 0) {
        return place.start + found + Math.max(0, range.startOffset - (data.length - data.trimStart().length))
      }
    }
    const line = Math.floor(this.lineAtHeight(clientY)!) - place.line
    const before = text.split('\n').slice(0, Math.min(Math.max(line, 0), place.lines))
    return (
      place.start +
      Math.min(
        text.length,
        before.reduce((sum, { length }) => sum + length + 1, 0),
      )
    )
  }

  /** Draws all that a range covers. */
  drawRange(range: Range): void {
    for (const section of this.sections) if (section.render && range.intersectsNode(section.element)) section.render()
  }

  /** Draws the section of a line, counted from 1, if it isn't drawn yet. */
  sectionAtLine(line: number): void {
    this.sections.findLast(({ place }) => place.line <= line)?.render?.()
  }

  /** Draws what may have a place of this name, other than a heading, if it isn't drawn yet. */
  drawPlace(id: string): void {
    const name = id.replaceAll(/[^\p{L}\p{N}_]/gu, String.raw`\$&`)
    const place = new RegExp(String.raw`(?:\s(?:id|name)\s*=\s*["']?|\{[^{}]*#)${name}(?=["'\s>}])`)
    for (const section of this.sections) if (section.render && place.test(section.text)) section.render()
  }

  /** The line of the source at a height of the screen, counted from 1, with the passed part of it. */
  lineAtHeight(height: number): number | undefined {
    const section = this.sections.findLast(({ element }) => element.getBoundingClientRect().top <= height)
    if (!section) return undefined
    const lines = linesShown(section)
    const last = lines.findLastIndex((one) => one.height <= height)
    const [from, to] = [lines[last]!, lines[last + 1]]
    return to ? from.line + ((to.line - from.line) * (height - from.height)) / (to.height - from.height) : from.line
  }

  /** The height of the screen at which a line is shown, or would be. */
  heightOfLine(line: number): number | undefined {
    const section = this.sections.findLast(({ place }) => place.line <= line)
    if (!section) return undefined
    const lines = linesShown(section)
    const last = lines.findLastIndex((one) => one.line <= line)
    const [from, to] = [lines[last]!, lines[last + 1]]
    return to ? from.height + ((to.height - from.height) * (line - from.line)) / (to.line - from.line) : from.height
  }

  /** The line, counted from 1, of the task whose check box this is. */
  taskLine(box: Element): number | undefined {
    const section = this.sections.find(({ element }) => element.contains(box))
    const line = box.getAttribute(taskLineAttribute)
    return section && line !== null ? section.place.line + Number(line) : undefined
  }

  setTasksEnabled(isEnabled: boolean): void {
    this.tasksEnabled = isEnabled
    this.enableTasks(this.root)
  }

  private enableTasks(root: Element): void {
    for (const box of root.querySelectorAll<HTMLInputElement>(`input[${taskLineAttribute}]`)) {
      box.disabled = !this.tasksEnabled
    }
  }

  dispose(): void {
    this.clear()
    this.observer.disconnect()
  }

  private clear(): void {
    cancelIdle(this.idle)
    for (const { element } of this.sections) {
      this.observer.unobserve(element)
      element.remove()
    }
    this.sections = []
  }

  private describe(
    source: string,
    { frontMatter, sections, headings, references }: MarkdownStructure,
  ): DescribedSection[] {
    const described = sections.map(({ start, end, line, lineBreaks, headingsBefore }, index) => {
      const text = source.slice(start, end)
      const own = headings.slice(headingsBefore, sections[index + 1]?.headingsBefore)
      const ids = own.map(({ id }) => id)
      const render = () => {
        let next = 0
        // The ids were given in the whole document, where each must be the only one.
        const headingIds = { next: () => ids[next++] ?? '' }
        return this.renderer.renderPart(text, {
          references: { ...references },
          sourceLineOffset: line - 1,
          headingIds,
        })
      }
      return {
        text,
        headingIds: ids.join('\0'),
        place: { start, end, line, lines: Math.max(lineBreaks, 1), headings: own },
        render,
      }
    })
    if (!frontMatter || this.options.renderFrontMatter === false) return described
    const { range, content } = frontMatter
    const render = () => renderFrontMatterHtml(frontMatter)
    const place = { ...range, line: 1, lines: content.split('\n').length + 2, headings: [] }
    return [{ text: content, headingIds: '---', place, render }, ...described]
  }

  private createSection({ render, ...described }: DescribedSection): ShownSection {
    const element = document.createElement('div')
    element.className = 'qrn-kit-ui-markdown-preview__section'
    const height = `${described.place.lines * estimatedLineHeight}px`
    element.style.minHeight = height
    element.style.containIntrinsicHeight = `auto ${height}`
    const section: ShownSection = {
      element,
      ...described,
      render: () => {
        section.render = undefined
        this.observer.unobserve(element)
        element.replaceChildren(sanitizeHtml(render()))
        // Their marks and first columns stand where their text begins. Each paragraph goes by its own first letter.
        const turning = ':scope > :is(ul, ol, blockquote, dl, table:not([data-markdown-frontmatter]))'
        for (const block of element.querySelectorAll<HTMLElement>(turning)) block.dir ||= 'auto'
        for (const item of element.querySelectorAll('li')) {
          const letter = firstLetter(item.textContent)
          const direction = letter && (RIGHT_TO_LEFT.test(letter) ? 'rtl' : 'ltr')
          if (direction && !item.matches(`:dir(${direction})`)) item.dir ||= direction
        }
        // Browsers take minutes for the lines of a whole log in one paragraph if its side is found line by line.
        for (const paragraph of element.querySelectorAll('p')) {
          if (paragraph.textContent.length < LONG_PARAGRAPH) continue
          paragraph.dir ||= 'auto'
          paragraph.style.unicodeBidi = 'isolate'
        }
        // Numbers stand below the words of their column.
        for (const cell of element.querySelectorAll<HTMLElement>('th, td')) {
          if (!firstLetter(cell.textContent)) cell.style.unicodeBidi = 'isolate'
        }
        if (this.tasksEnabled) this.enableTasks(element)
        element.style.minHeight = ''
        // What scrolls by itself must be within reach of the keyboard.
        for (const wide of element.querySelectorAll<HTMLElement>('pre, table')) {
          if (wide.scrollWidth > wide.clientWidth) wide.tabIndex = 0
        }
      },
    }
    return section
  }

  private drawVisible(entries: readonly IntersectionObserverEntry[]): void {
    const visible = new Set(entries.filter(({ isIntersecting }) => isIntersecting).map(({ target }) => target))
    for (const section of this.sections) if (visible.has(section.element)) section.render?.()
  }

  private drawAhead(): void {
    cancelIdle(this.idle)
    const waiting = this.sections.slice(0, maxDrawnAhead).find(({ render }) => render)
    if (!waiting) return
    this.idle = whenIdle(() => {
      waiting.render?.()
      this.drawAhead()
    })
  }
}

/**
 * The lines of a section that are known to stand somewhere: its first one, those of its headings, and the one after it.
 * Between them diagrams are higher than their code, and long paragraphs are one line.
 */
function linesShown({ element, place, render }: ShownSection): readonly ShownLine[] {
  const { top, bottom } = element.getBoundingClientRect()
  const lines: ShownLine[] = [{ line: place.line, height: top }]
  for (const { id, line } of render ? [] : place.headings) {
    const heading = element.querySelector(`#${CSS.escape(shownId(id))}`)
    const height = heading?.getBoundingClientRect().top ?? top
    if (line > place.line && height > lines.at(-1)!.height) lines.push({ line, height })
  }
  return [...lines, { line: place.line + place.lines, height: bottom }]
}

/** Some web views have no idle callbacks. */
function whenIdle(work: () => void): number {
  return typeof requestIdleCallback === 'function' ? requestIdleCallback(work) : Number(setTimeout(work, 50))
}

function cancelIdle(handle: number): void {
  if (typeof cancelIdleCallback === 'function') cancelIdleCallback(handle)
  else clearTimeout(handle)
}
