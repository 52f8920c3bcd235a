/*
 * Browsers copy a page as its source is written. Much of what one sees there follows from the rules of pages, which
 * documents don't have.
 */

/** What cells of a table have from the table, its body and its row. */
const INHERITED = ['font-family', 'font-size', 'font-style', 'font-weight', 'color', 'text-align']

function giveLooksToCells(table: HTMLTableElement): void {
  for (const cell of table.querySelectorAll<HTMLElement>('td, th')) {
    if (cell.closest('table') !== table) continue
    for (let outer = cell.parentElement; outer; outer = outer === table ? null : outer.parentElement) {
      for (const name of INHERITED) {
        const value = outer.style.getPropertyValue(name)
        const isOwn = cell.localName === 'th' && /^(?:font-weight|text-align)$/.test(name)
        if (value && !isOwn && !cell.style.getPropertyValue(name)) cell.style.setProperty(name, value)
      }
    }
  }
}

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

/** Makes paragraphs of the captions of tables. */
export function writeOutCaptions(page: ParentNode): void {
  for (const table of page.querySelectorAll('table')) {
    const { caption } = table
    if (!caption) continue
    const paragraph = table.ownerDocument.createElement('p')
    paragraph.style.cssText = table.style.cssText
    paragraph.append(...caption.childNodes)
    caption.remove()
    if (paragraph.textContent.trim()) table.before(paragraph)
  }
}

/**
 * Writes out what a copied page says by its elements alone: captions become paragraphs, cells get the look of their table,
 * code its letters, and pictures whose bytes didn't come along links.
 */
export function writeOutPage(page: ParentNode): void {
  for (const table of page.querySelectorAll('table')) giveLooksToCells(table)
  writeOutCaptions(page)
  for (const code of page.querySelectorAll<HTMLElement>('pre, code, kbd, samp')) {
    code.style.fontFamily ||= 'Courier New'
  }
  for (const image of page.querySelectorAll('img')) linkPicture(image)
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
