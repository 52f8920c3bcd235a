import { createContext, destroyContext, domToDataUrl } from 'modern-screenshot'
import { SLICE_MS, yieldToPage } from '@/core/artifacts'
import { previewMarks } from '@/core/host'
import { captureEpubCover } from './book-cover'
import { shownPicture } from './shown-picture'

/** Previews are at most this large, in pixels; small pages are drawn larger. */
const WIDTH = 480
const HEIGHT = 672
const SETTLE_TIME = 300
const TIME_LIMIT = 10_000
/** Of surfaces without pages, only this much height for their width; a short text has blank paper below it. */
const TALLEST = 1.4
const LOWEST = 0.7

const selectorOf = (mark: object) =>
  Object.entries(mark)
    .map(([name, value]) => `[${name}="${value}"]`)
    .join('')
const wholePages = selectorOf(previewMarks.page)
const cells = selectorOf(previewMarks.cells)
const pages = `${wholePages}, ${selectorOf(previewMarks.surface)}, ${cells}`
const canvases = selectorOf(previewMarks.canvas)
const leftOut = selectorOf(previewMarks.leftOut)
/** Parts of surfaces without pages. What a picture cuts off needn't be drawn. */
const blocks =
  '[data-word-block-id], tr, .qrn-kit-ui-markdown-preview__section, .qrn-kit-ui-markdown-preview__section > *'
const besideThePage = selectorOf(previewMarks.beside)

/**
 * A small picture of an open document, as a data URL; nothing when there is nothing to show yet. Fails when the signal
 * ends first.
 */
export async function captureDocumentPreview(surface: HTMLElement, signal?: AbortSignal): Promise<string | undefined> {
  const picture = surface.querySelector<HTMLImageElement>(selectorOf(previewMarks.picture))
  if (picture && picture.naturalWidth > 0) {
    const { source, width, height } = await shownPicture(picture, { width: WIDTH, height: HEIGHT })
    return drawScaled(source, width, height, 0.8)
  }
  if (surface.querySelector(selectorOf(previewMarks.notes))) {
    const { captureNotesPreview } = await import('@/notebook')
    return captureNotesPreview(surface)
  }
  const book = surface.querySelector(selectorOf(previewMarks.book))
  if (book) return captureEpubCover(book)
  return capturePagePreview(surface, signal)
}

export async function capturePagePreview(surface: HTMLElement, signal?: AbortSignal): Promise<string | undefined> {
  const page = await waitForPreviewSurface(surface, signal)
  signal?.throwIfAborted()
  const width = page?.offsetWidth || page?.clientWidth || 0
  if (!page || !width) return undefined
  const isCanvas = page instanceof HTMLCanvasElement
  if (isCanvas && !(await becomesRendered(page))) return undefined

  const isPaged = page.matches(wholePages)
  const fullHeight = Math.max(page.offsetHeight, isPaged ? page.scrollHeight : 0)
  const height = isPaged ? fullHeight : Math.min(fullHeight, width * TALLEST)
  if (!height) return undefined

  const canvas = isCanvas ? page : page.querySelector<HTMLCanvasElement>(canvases)
  if (canvas?.width && canvas.height) {
    return drawScaled(
      canvas,
      canvas.width,
      isPaged ? canvas.height : Math.min(canvas.height, canvas.width * TALLEST),
      0.75,
    )
  }
  if (isPaged || page.matches(cells)) {
    return withCaptureMarker(page, () => drawAnew(page, isPaged ? widthWithNotes(page) : width, height, signal))
  }
  return renderElement(page, width, Math.max(height, width * LOWEST), signal)
}

function widthWithNotes(page: HTMLElement): number {
  const { left, width } = page.getBoundingClientRect()
  const zoom = width / page.offsetWidth
  const edges = [...page.querySelectorAll(besideThePage)]
    .map((element) => element.getBoundingClientRect())
    .map((beside) => (beside.width > 0 ? (beside.right - left) / zoom : 0))
  return Math.ceil(Math.max(page.offsetWidth, ...edges))
}

/**
 * Letters stand where they do on the screen, in their own fonts. Hundreds of cells are drawn much faster than copied, and
 * the page goes on meanwhile.
 */
async function drawAnew(page: HTMLElement, width: number, height: number, signal: AbortSignal | undefined) {
  const { capturePages, drawPlanPage } = await import('@/graphics/page-pdf/view')
  const { previewTextBehind: textBehind, previewTextAbove: textAbove } = page.dataset
  const { pages } = await capturePages([page], {
    leaveOut: leftOut,
    ...(textBehind && { textBehind }),
    ...(textAbove && { textAbove }),
    ...(signal && { signal }),
  })
  await yieldToPage(signal)
  const [drawn] = pages
  const points = drawn!.width / page.offsetWidth
  const scale = Math.min(WIDTH / width, HEIGHT / height)
  const part = { x: 0, top: 0, width: width * points, height: height * points }
  return (await drawPlanPage(drawn!, scale / points, part)).toDataURL('image/jpeg', 0.75)
}

function drawScaled(source: CanvasImageSource, width: number, height: number, quality: number): string | undefined {
  const scale = Math.min(WIDTH / width, HEIGHT / height)
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width * scale))
  canvas.height = Math.max(1, Math.round(height * scale))
  const context = canvas.getContext('2d')
  if (!context) return undefined
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.imageSmoothingQuality = 'high'
  context.drawImage(source, 0, 0, width, height, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL('image/jpeg', quality)
}

async function renderElement(page: HTMLElement, width: number, height: number, signal: AbortSignal | undefined) {
  const bounds = page.getBoundingClientRect()
  const zoom = bounds.width / width || 1
  const scale = Math.min(WIDTH / width, HEIGHT / height)
  const cutLine = bounds.top + height * zoom
  const background = getComputedStyle(page).backgroundColor
  const isBelowCut = (element: Element) => {
    if (!element.matches(blocks)) return false
    const { top, height: shown } = element.getBoundingClientRect()
    // The picture begins at the top, wherever the page is scrolled to.
    return shown > 0 && top + page.scrollTop * zoom >= cutLine
  }
  let pause = performance.now() + SLICE_MS
  /** Each part is copied with all its styles, which takes long. */
  const liveOn = async (copied: Node) => {
    fitLetters(copied)
    if (performance.now() < pause) return
    await yieldToPage(signal)
    pause = performance.now() + SLICE_MS
  }
  const render = async () => {
    const context = await createContext(page, {
      type: 'image/jpeg',
      onCloneEachNode: liveOn,
      onCreateForeignObjectSvg: () => yieldToPage(signal),
      includeStyleProperties: [...namedProperties(page)],
      width,
      height,
      scale,
      quality: 0.75,
      backgroundColor: /^rgba\(.*, 0\)$/.test(background) ? '#ffffff' : background,
      font: false,
      fetch: { placeholderImage: 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==' },
      style: { width: `${width}px`, transform: 'none', zoom: '1', margin: '0', overflow: 'visible' },
      filter: (node) => !(node instanceof Element) || !(node.matches(leftOut) || isBelowCut(node)),
    })
    try {
      context.sandbox = await emptyFrame()
      return await domToDataUrl(context)
    } finally {
      destroyContext(context)
    }
  }
  return withCaptureMarker(page, async () => {
    const first = await render()
    // WebKit draws pictures only the second time.
    if (!/AppleWebKit\//.test(navigator.userAgent) || /Chrome\/|Chromium\/|Edg\/|OPR\//.test(navigator.userAgent)) {
      return first
    }
    await new Promise((resolve) => setTimeout(resolve, SETTLE_TIME))
    return render()
  })
}

const textBlocks =
  'h1, h2, h3, h4, h5, h6, p, li, ul, ol, blockquote, table, thead, tbody, tr, th, td, .qrn-kit-ui-markdown-preview__section'

/** Pictures are drawn in another font, whose letters may be wider than what held them, and need another line. */
function fitLetters(copied: Node): void {
  if (!(copied instanceof HTMLElement)) return
  const { style } = copied
  if (copied.matches(textBlocks)) for (const name of ['height', 'block-size']) style.removeProperty(name)
  if (/auto|scroll/.test(style.overflow)) style.overflow = copied.tagName === 'TABLE' ? 'visible' : 'hidden'
}

/** Where elements are as they are by themselves. */
async function emptyFrame(): Promise<HTMLIFrameElement> {
  const frame = document.createElement('iframe')
  frame.style.cssText = 'position: fixed; width: 0; height: 0; visibility: hidden'
  frame.srcdoc = '<!DOCTYPE html><title></title>'
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }))
  document.body.append(frame)
  await loaded
  return frame
}

/**
 * The properties that any style sets. Elements are by themselves what they are in all others, of which there are more,
 * and copying them would take most of the time.
 */
function namedProperties(page: HTMLElement): ReadonlySet<string> {
  const names = new Set<string>()
  const add = (rules: CSSRuleList) => {
    for (const rule of rules as Iterable<CSSRule & Partial<CSSStyleRule>>) {
      for (const name of rule.style ?? []) names.add(name)
      if (rule.cssRules) add(rule.cssRules)
    }
  }
  for (const { cssRules } of [...document.styleSheets, ...document.adoptedStyleSheets]) add(cssRules)
  for (const { style } of [page, ...page.querySelectorAll<HTMLElement>('[style]')])
    for (const name of style) names.add(name)
  return names
}

const captures = new WeakMap<Element, { count: number; before: string | null }>()

/** Marks an element while its picture is taken, so that its styles can leave out what is only for editing. */
export async function withCaptureMarker<T>(element: Element, task: () => Promise<T>): Promise<T> {
  const name = 'data-qrn-kit-capturing'
  const capture = captures.get(element) ?? { count: 0, before: element.getAttribute(name) }
  captures.set(element, capture)
  capture.count++
  element.setAttribute(name, 'true')
  try {
    return await task()
  } finally {
    if (--capture.count === 0) {
      captures.delete(element)
      if (capture.before === null) element.removeAttribute(name)
      else element.setAttribute(name, capture.before)
    }
  }
}

/**
 * The first page that is ready once the surface has been quiet for a moment; after ten seconds, what is there then.
 * Nothing when the signal ends first.
 */
export function waitForPreviewSurface(surface: HTMLElement, signal?: AbortSignal): Promise<HTMLElement | undefined> {
  return new Promise((resolve) => {
    let settling: ReturnType<typeof setTimeout>
    const finish = (page: HTMLElement | undefined) => {
      clearTimeout(settling)
      clearTimeout(limit)
      changes.disconnect()
      sizes.disconnect()
      surface.removeEventListener('load', restart, true)
      surface.removeEventListener('error', restart, true)
      signal?.removeEventListener('abort', stop)
      resolve(page)
    }
    const stop = () => finish(undefined)
    const restart = () => {
      clearTimeout(settling)
      settling = setTimeout(() => {
        if (!surface.isConnected) return finish(undefined)
        const page = readyPage(surface)
        if (page) finish(page)
      }, SETTLE_TIME)
    }
    const changes = new MutationObserver((records) => {
      if (hasRealChange(records)) restart()
    })
    const sizes = new ResizeObserver(restart)
    const limit = setTimeout(() => finish(readyPage(surface)), TIME_LIMIT)
    changes.observe(surface, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
      attributeOldValue: true,
    })
    sizes.observe(surface)
    surface.addEventListener('load', restart, true)
    surface.addEventListener('error', restart, true)
    signal?.addEventListener('abort', stop)
    restart()
  })
}

/** Attributes that were set to what they were, or back within the batch, change nothing. */
function hasRealChange(records: readonly MutationRecord[]): boolean {
  const seen = new Map<Node, Set<string>>()
  return records.some((record) => {
    if (record.type !== 'attributes') return true
    const name = record.attributeName!
    const names = seen.get(record.target) ?? new Set()
    seen.set(record.target, names)
    if (names.has(name)) return false
    names.add(name)
    return (record.target as Element).getAttribute(name) !== record.oldValue
  })
}

function readyPage(surface: HTMLElement): HTMLElement | undefined {
  if (!surface.isConnected || !surface.offsetWidth) return undefined
  const page = [...surface.querySelectorAll<HTMLElement>(pages)].find((one) => one.getBoundingClientRect().width > 0)
  if (!page) return undefined
  const isLoading =
    page.querySelector(selectorOf(previewMarks.coming)) !== null ||
    [...page.querySelectorAll('img')].some((image) => image.src !== '' && !image.complete)
  const isDrawing = page.querySelector(`${canvases}:not([data-rendered="true"])`)
  return isLoading || isDrawing ? undefined : page
}

function becomesRendered(canvas: HTMLCanvasElement): Promise<boolean> {
  const isRendered = () => canvas.dataset.rendered === 'true'
  if (isRendered()) return Promise.resolve(true)
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(limit)
      changes.disconnect()
      resolve(isRendered())
    }
    const changes = new MutationObserver(() => isRendered() && finish())
    const limit = setTimeout(finish, TIME_LIMIT)
    changes.observe(canvas, { attributes: true, attributeFilter: ['data-rendered'] })
  })
}
