import { fixedLetterSize } from '@/text/fonts'
import { directionOf } from '@/text/scripts'
import { readPicturedEquations } from './pasted-equations'
import { readSlideItems } from './pasted-lists'

/*
 * Browsers copy a page as its source is written. Much of what one sees there follows from the rules of pages, which
 * documents don't have.
 */

/** What cells have from the page around their table. */
const FROM_PAGE = ['font-family', 'font-size', 'font-style', 'font-weight', 'color']
/** What they have from the table, its body and its row. Grounds of whole tables are mostly the page's. */
const FROM_TABLE = [...FROM_PAGE, 'text-align']

/** Some programs align the paragraphs within cells instead of these. */
function sideOfLines(cell: HTMLElement): string {
  const sides = Array.from(cell.children, (line) =>
    line.matches('p, div') ? (line as HTMLElement).style.textAlign : '',
  )
  return sides.every((side) => side === sides[0]) ? (sides[0] ?? '') : ''
}

function giveLooksToCells(table: HTMLTableElement): void {
  for (const cell of table.querySelectorAll<HTMLElement>('td, th')) {
    if (cell.closest('table') !== table) continue
    cell.style.textAlign ||= sideOfLines(cell)
    for (let outer = cell.parentElement; outer; outer = outer.parentElement) {
      const isInside = table.contains(outer)
      if (isInside && outer !== table) cell.style.backgroundColor ||= outer.style.backgroundColor
      for (const name of isInside ? FROM_TABLE : FROM_PAGE) {
        const value = outer.style.getPropertyValue(name)
        const isOwn = cell.localName === 'th' && (name === 'font-weight' || value === 'start')
        if (value && !isOwn && !cell.style.getPropertyValue(name)) cell.style.setProperty(name, value)
      }
    }
    if (cell.localName === 'th') cell.style.textAlign ||= 'center'
  }
}

/**
 * The font that a page asks for; nothing where it leaves the choice to the browser. Letters of the interface are no fonts
 * that a document could have.
 */
export function pageFont(families: string): string | undefined {
  const names = families.split(',').map((name) => name.replaceAll(/["']/g, '').trim())
  const [name = ''] = names
  const isOpen =
    /^(?:$|-|var\(|Vornhall |BlinkMacSystemFont$|inherit$|initial$|unset$|revert|system-ui$|ui-|(?:sans-)?serif$|monospace$)/i
  if (!isOpen.test(name)) return name
  return names.includes('monospace') ? 'Courier New' : undefined
}

/** Of letters, in pixels; `around` is the size that relative ones follow. */
function pixelsOf(size: string, around: number | undefined): number | undefined {
  const [, digits, unit = ''] = /^([\d.]+)(rem|em|%)$/.exec(size) ?? []
  const scale = { rem: 16, em: around, '%': around && around / 100 }[unit]
  return scale === undefined ? fixedLetterSize(size) : Number(digits) * scale
}

/** No document has smaller letters: pages hide text so. */
const SMALLEST = 4 / 3

/** Sizes that follow from others, and fonts that the browser chooses, mean nothing outside of the page. */
function writeOutLetters(page: ParentNode): void {
  const sizes = new Map<Element, number>()
  for (const element of page.querySelectorAll<HTMLElement>('[style*="font" i]')) {
    const { style } = element
    if (style.fontFamily) {
      const font = pageFont(style.fontFamily)
      if (font) style.fontFamily = `"${font}"`
      else style.removeProperty('font-family')
    }
    // Documents make raised and lowered letters smaller by themselves.
    if (element.matches('sup, sub') && !/p[xt]$/.test(style.fontSize)) style.removeProperty('font-size')
    if (!style.fontSize) continue
    let outer = element.parentElement
    while (outer && !sizes.has(outer)) outer = outer.parentElement
    const size = pixelsOf(style.fontSize, outer ? sizes.get(outer) : undefined)
    if (size === undefined || size < SMALLEST) style.removeProperty('font-size')
    else {
      sizes.set(element, size)
      // Documents have half points.
      if (!/p[xt]$/.test(style.fontSize)) style.fontSize = `${Math.round(size * 1.5) / 2}pt`
    }
  }
}

/** A computed colour, or one as styles write it, that shows nothing. */
export const isSeenThrough = (color: string): boolean => /^transparent$|^rgba\(.*, ?0\)$|\/ ?0\)$/.test(color)

/** Almost white or almost black, as the ground of pages is. */
const isGroundColor = (color: string) => {
  const channels = color.startsWith('rgb(') ? (color.match(/\d+/g) ?? []).map(Number) : []
  return channels.length === 3 && (Math.min(...channels) >= 240 || Math.max(...channels) <= 60)
}

/** What a browser gives the outermost parts of its copy, together with all else that they have from their page. */
const FROM_BROWSER = '[style*="word-spacing"]'

/** The one that most parts stand on: notes and the like have grounds of their own. */
function groundOfPage(page: ParentNode): string | undefined {
  const counts = new Map<string, number>()
  for (const { style } of page.querySelectorAll<HTMLElement>(`${FROM_BROWSER}:not(pre)`)) {
    const ground = style.backgroundColor
    counts.set(ground, (counts.get(ground) ?? 0) + 1)
  }
  const [ground = ''] = [...counts].toSorted(([, one], [, other]) => other - one)[0] ?? []
  return isGroundColor(ground) ? ground : undefined
}

/**
 * Browsers give what they copy the ground of the page that it stands on. Behind words of a document, that would cover lines
 * and colours, or show as bands.
 */
function leaveOutGround(page: ParentNode): void {
  const ground = groundOfPage(page)
  for (const part of page.querySelectorAll<HTMLElement>('[style*="background"]:not(table, thead, tbody, tr, td, th)')) {
    const { backgroundColor } = part.style
    const isPages = backgroundColor === ground && part.matches(FROM_BROWSER)
    if (!isPages && !/^(?:white|rgb\(255, 255, 255\))$/.test(backgroundColor)) continue
    let around = part.parentElement
    while (around && !around.style.backgroundColor) around = around.parentElement
    if (!around) part.style.backgroundColor = ''
  }
}

/** Code mostly ends with a line break, which pages don't show. */
function leaveOutLastBreak(code: Element): void {
  let last: Node | null = code
  while (last?.lastChild) last = last.lastChild
  if (last instanceof Text) last.data = last.data.replace(/\r?\n$/, '')
}

/** Old pages align and colour by attributes. */
function writeOutAttributes(page: ParentNode): void {
  for (const part of page.querySelectorAll<HTMLElement>(':is(thead, tbody, tfoot, tr, td, th)[bgcolor]')) {
    part.style.backgroundColor ||= part.getAttribute('bgcolor')!
  }
  for (const element of page.querySelectorAll<HTMLElement>('p, div, tr, td, th, h1, h2, h3, h4, h5, h6')) {
    const side = element.getAttribute('align')
    if (side && !element.style.textAlign) element.style.textAlign = side
  }
}

/** Documents have no names of colours. Black letters are those that have no colour of their own. */
export function writeOutColors(page: ParentNode): void {
  const context = document.createElement('canvas').getContext('2d')
  if (!context) return
  for (const { style } of page.querySelectorAll<HTMLElement>('[style*="color" i], [style*="background" i]')) {
    for (const name of ['color', 'background-color']) {
      const value = style.getPropertyValue(name)
      if (!/^[a-z]+$/i.test(value) || value === 'transparent' || (name === 'color' && value === 'black')) continue
      // What isn't a colour, such as "inherit", leaves it as it is.
      context.fillStyle = NO_COLOR
      context.fillStyle = value
      if (context.fillStyle !== NO_COLOR) style.setProperty(name, context.fillStyle)
    }
  }
}
const NO_COLOR = '#010203'

/** A picture that stays on its server is a link to it, unless it is an ornament. */
function linkPicture(image: HTMLImageElement): void {
  const address = image.getAttribute('src') ?? ''
  if (!/^https?:/i.test(address)) return
  const name = image.getAttribute('alt') ?? /[^/]*$/.exec(address.replace(/[?#].*/, ''))![0]
  const link = image.ownerDocument.createElement('a')
  link.href = address
  link.textContent = name
  const isLinked = image.closest('a') !== null
  image.replaceWith(...(name.trim() ? [isLinked ? name : link] : []))
}

/** Some programs wrap everything in a bold element that isn't bold. */
export function unwrapPlain(page: ParentNode): void {
  for (const element of page.querySelectorAll<HTMLElement>('b[style]')) {
    if (element.style.fontWeight === 'normal') element.replaceWith(...element.childNodes)
  }
}

/** Names of works, new terms and variables are slanted on pages, unless their style says otherwise. */
export function writeOutSlant(page: ParentNode): void {
  for (const part of page.querySelectorAll<HTMLElement>('cite, dfn, var')) {
    const { cssText, fontStyle } = part.style
    if (fontStyle) continue
    const slanted = part.ownerDocument.createElement('em')
    if (cssText) slanted.style.cssText = cssText
    slanted.append(...part.childNodes)
    part.replaceWith(slanted)
  }
}

/** Makes paragraphs of the captions of tables. */
export function writeOutCaptions(page: ParentNode): void {
  for (const table of page.querySelectorAll('table')) {
    const { caption } = table
    if (!caption) continue
    const paragraph = table.ownerDocument.createElement('p')
    paragraph.style.cssText = `${table.style.cssText};${caption.style.cssText}`
    paragraph.append(...caption.childNodes)
    caption.remove()
    if (paragraph.textContent.trim()) table.before(paragraph)
  }
}

/** Parts of pages that stand on lines of their own, under names that fewer readers know. */
const PARTS = 'aside, details, figcaption, figure, footer, header, hgroup, main, nav, summary'

/** They become plain ones. */
function writeOutParts(page: ParentNode): void {
  for (const part of page.querySelectorAll<HTMLElement>(PARTS)) {
    const plain = part.ownerDocument.createElement('div')
    const { cssText } = part.style
    if (cssText) plain.style.cssText = cssText
    plain.append(...part.childNodes)
    part.replaceWith(plain)
  }
}

/** Elements that end a line by themselves. */
const LINES = `${PARTS}, address, article, blockquote, br, div, dl, h1, h2, h3, h4, h5, h6, hr, li, ol, p, pre, section, table, ul`
const WORDS = 'a, abbr, b, button, cite, em, i, label, small, span, strong, time'

/** Out of sight, or in a box of a pixel: pages say so to those who listen to them. */
const isUnseen = ({ position, left, top, width, height, overflow, clip, clipPath }: CSSStyleDeclaration): boolean => {
  if (!/absolute|fixed/.test(position)) return false
  const isSmall = [width, height].every((side) => /^[01]px$/.test(side))
  const isCut = /^rect\((?:[01]px[ ,]*){4}\)$/.test(clip) || /^inset\((?:50|100)%\)$/.test(clipPath)
  return isCut || (isSmall && /hidden|clip/.test(overflow)) || [left, top].some((place) => parseFloat(place) < -900)
}

const EMOJI = /^[\p{Emoji_Presentation}\p{Extended_Pictographic}][\p{Emoji}\p{Emoji_Component}]*$/u

/** Pages draw emoji and the boxes of checklists as pictures, and have a line above code that says how to copy it. */
function writeOutSigns(page: ParentNode): void {
  for (const image of page.querySelectorAll('img[alt]')) {
    const sign = image.getAttribute('alt')!
    if (EMOJI.test(sign)) image.replaceWith(sign)
  }
  for (const item of page.querySelectorAll('li[role="checkbox"]')) {
    const box = item.ownerDocument.createElement('input')
    box.type = 'checkbox'
    box.toggleAttribute('checked', item.getAttribute('aria-checked') === 'true')
    item.querySelector(':scope > img')?.remove()
    const words = item.querySelector(':scope > p')
    words?.replaceWith(...words.childNodes)
    item.prepend(box)
    // Pages may be read twice.
    item.removeAttribute('role')
  }
  for (const code of page.querySelectorAll('pre code')) {
    for (const part of code.closest('pre')!.querySelectorAll('div, button')) {
      if (!part.querySelector('code') && !part.closest('code')) part.remove()
    }
  }
}

/**
 * Words that only stand apart by where the page puts them get a space or a line between them. Those within drawings, whose
 * looks stay with the page, would say nothing alone.
 */
export function writeOutPlaces(page: ParentNode): void {
  for (const drawing of page.querySelectorAll('svg')) drawing.remove()
  readPicturedEquations(page)
  writeOutSigns(page)
  for (const part of page.querySelectorAll<HTMLElement>('[style*="position"]')) {
    // Formulas may stand there for those whom the page shows a picture.
    if (isUnseen(part.style) && !part.querySelector('math')) part.remove()
  }
  const part = (words: ChildNode | null, mark: 'br' | 'space') => {
    const before = words?.previousSibling
    if (!words?.textContent || !before?.textContent) return
    if ([before, words].some((one) => one instanceof Element && (one.matches(LINES) || one.querySelector(LINES))))
      return
    if (mark === 'br') words.before(words.ownerDocument!.createElement('br'))
    else if (!/\s$/.test(before.textContent) && !/^\s/.test(words.textContent)) words.before(' ')
  }
  for (const box of page.querySelectorAll<HTMLElement>('[style*="display"]')) {
    const { display, flexDirection } = box.style
    if (/flex/.test(display)) {
      const mark = flexDirection.startsWith('column') ? 'br' : 'space'
      for (const words of Array.from(box.childNodes)) part(words, mark)
    } else if (display === 'block' && box.matches(WORDS)) {
      part(box, 'br')
      part(box.nextSibling, 'br')
    }
  }
}

/** Whether the first column of a table stands at the right. */
export function isTurnedTable(table: HTMLTableElement): boolean {
  const given = table.closest('[dir]')?.getAttribute('dir') || table.style.direction
  return given.toLowerCase() === 'rtl'
}

/** Tables whose first column stands at the right look the same in editors whose tables all begin at the left. */
function turnTables(page: ParentNode): void {
  for (const table of page.querySelectorAll('table')) {
    if (!isTurnedTable(table)) continue
    table.dir = 'ltr'
    for (const { cells } of table.rows) for (const cell of cells) cell.style.textAlign ||= 'right'
    for (const list of [...table.querySelectorAll(':scope > colgroup'), ...table.rows]) {
      list.append(...[...list.children].reverse())
    }
  }
}

/** Copied pages seldom say that a table begins at the right: its words tell. */
function nameTurnedTables(page: ParentNode): void {
  for (const table of page.querySelectorAll('table')) {
    const isGiven = table.closest('[dir]') || table.style.direction
    if (!isGiven && directionOf(table.textContent) === true) table.dir = 'rtl'
  }
}

/**
 * Writes out what a copied page says by its elements alone: captions become paragraphs, cells get the look of their table,
 * code its letters, marked words their colour, tasks their boxes, and pictures whose bytes didn't come along links. Words
 * that stood apart stay apart. `hasTurnedTables` is for editors whose tables can begin at the right.
 */
export function writeOutPage(page: ParentNode, hasTurnedTables = false): void {
  if (hasTurnedTables) nameTurnedTables(page)
  else turnTables(page)
  // The readings above Japanese characters would stand within their words.
  for (const reading of page.querySelectorAll('rt, rp')) reading.remove()
  writeOutParts(page)
  writeOutSlant(page)
  readSlideItems(page)
  writeOutPlaces(page)
  writeOutLetters(page)
  writeOutAttributes(page)
  writeOutColors(page)
  for (const table of page.querySelectorAll('table')) giveLooksToCells(table)
  writeOutCaptions(page)
  leaveOutGround(page)
  for (const code of page.querySelectorAll<HTMLElement>('pre, code, kbd, samp')) {
    code.style.fontFamily ||= 'Courier New'
  }
  for (const code of page.querySelectorAll('pre')) leaveOutLastBreak(code)
  for (const mark of page.querySelectorAll('mark')) mark.style.backgroundColor ||= '#ffff00'
  for (const box of page.querySelectorAll('li input[type="checkbox"]')) {
    // It stands in the place of the bullet.
    box.closest('li')!.style.listStyleType = 'none'
    box.replaceWith(box.matches('[checked]') ? '☑ ' : '☐ ')
  }
  for (const image of page.querySelectorAll('img')) linkPicture(image)
}

/** From 0 for black to 1 for white; 0 for what isn't written as `rgb(…)`. */
function lightness(color: string): number {
  const [r = 0, g = 0, b = 0] = /^rgba?\(/.test(color) ? (color.match(/[\d.]+/g) ?? []).map(Number) : []
  return 0.2126 * (r / 255) ** 2.2 + 0.7152 * (g / 255) ** 2.2 + 0.0722 * (b / 255) ** 2.2
}
const LIGHT_LETTERS = 0.6
const PALE_LETTERS = 0.25

/** Whether the words of a part can be read on dark grounds only. */
export function hasLightLetters(part: HTMLElement): boolean {
  let [color, around] = [colorOfWords(part), part.parentElement]
  for (; !color && around; around = around.parentElement) ({ color } = around.style)
  return lightness(color) > LIGHT_LETTERS
}

/**
 * Light letters were there to be read on a dark ground. Where that stays behind, as the ground of a whole page does, they get
 * the colour of others. `isKept` tells which grounds of words the document takes; those of cells it has anyway.
 */
export function darkenLetters(page: ParentNode, isKept: (part: HTMLElement) => boolean = () => true): void {
  const light = [...page.querySelectorAll<HTMLElement>('[style*="color"]')].filter(
    ({ style }) => lightness(style.color) > LIGHT_LETTERS,
  )
  if (light.length === 0) return
  const grounds = [...page.querySelectorAll<HTMLElement>('[style*="background"]')].filter(
    ({ style }) => style.backgroundColor && !isSeenThrough(style.backgroundColor),
  )
  const found = new Set(grounds)
  const kept = new Set(
    grounds.filter(
      (part) => part.matches('td, th') || (!part.matches('table, thead, tbody, tfoot, tr') && isKept(part)),
    ),
  )
  // From within, so that what stands on a ground of its own takes the nearest colour along.
  for (const part of light.toReversed()) {
    let ground: HTMLElement | null = part
    while (ground && !found.has(ground)) ground = ground.parentElement
    if (ground && kept.has(ground)) continue
    for (const inner of part.querySelectorAll<HTMLElement>('[style*="background"]')) {
      if (kept.has(inner)) inner.style.color ||= part.style.color
    }
    part.style.color = ''
    // Links among them are pale for the same reason.
    for (const words of part.querySelectorAll<HTMLElement>('[style*="color"]')) {
      let own: HTMLElement | null = words
      while (own !== part && !kept.has(own!)) own = own!.parentElement
      const light = lightness(words.style.color)
      if (own === part && light > PALE_LETTERS && light <= LIGHT_LETTERS) words.style.color = ''
    }
  }
}

/** Line breaks and indents of code, for texts that take other white space together. */
export function writeOutLines(page: ParentNode): void {
  for (const code of page.querySelectorAll('pre')) {
    const walker = code.ownerDocument.createTreeWalker(code, NodeFilter.SHOW_TEXT)
    const texts: Text[] = []
    while (walker.nextNode()) texts.push(walker.currentNode as Text)
    for (const text of texts) {
      const lines = text.data.replaceAll('\r\n', '\n').split('\n')
      const shown = lines.map((line) => line.replaceAll('\t', '    ').replaceAll(/ (?= )|^ /g, '\u00A0'))
      text.replaceWith(
        ...shown.flatMap((line, index) => (index > 0 ? [code.ownerDocument.createElement('br'), line] : [line])),
      )
    }
  }
}

const plainly = (node: Node) => node.textContent!.replaceAll(/\s+/g, ' ').trim()

/** The colour of all the words of a cell, which may stand at parts within it. */
export function colorOfWords(cell: HTMLElement): string {
  const text = plainly(cell)
  const colored = [...cell.querySelectorAll<HTMLElement>('[style*="color"]')].filter(({ style }) => style.color)
  const inner = colored.findLast((one) => plainly(one) === text)
  return inner?.style.color || cell.style.color
}
