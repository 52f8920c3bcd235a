import { decodeXmlEntities, escapeHtml } from '@/ooxml'

/** A colour text from outside; nothing unless it is one that can't leave its declaration or load anything. */
export function safeCssColor(color: string | null | undefined): string | undefined {
  const trimmed = color?.trim()
  return trimmed && /^(?:#[\da-f]{3,8}|[a-z]+|(?:rgb|hsl)a?\([\d\s.,%/+-]+\))$/i.test(trimmed) ? trimmed : undefined
}

/**
 * ` style="…"` with the declarations that have a value, to stand right behind a tag's name; an empty text when none
 * has one.
 */
export function cssStyleAttribute(
  declarations: readonly (readonly [property: string, value: string | number | null | undefined])[],
): string {
  const present = declarations.filter(([, value]) => value !== undefined && value !== null && value !== '')
  if (!present.length) return ''
  return ` style="${escapeHtml(present.map(([property, value]) => `${property}:${value}`).join(';'))}"`
}

/** The document that other programs expect on the clipboard around a copied fragment. */
export const wrapClipboardHtml = (fragment: string): string =>
  `<!DOCTYPE html><html><head><meta charset="utf-8"></head><body><!--StartFragment-->${fragment}<!--EndFragment--></body></html>`

/** Marks a copy, so that the page which made it can hand over what the clipboard didn't keep. */
export const COPY_TOKEN = 'data-vornhall-copy'

/**
 * The same with a mark by which an editor knows its own copy again. The mark stands inside the fragment, since some
 * systems hand over nothing else.
 */
export const wrapClipboardHtmlWithToken = (fragment: string, token: string): string =>
  wrapClipboardHtml(`<div ${COPY_TOKEN}="${escapeHtml(token)}">${fragment}</div>`)

export function readClipboardHtmlToken(html: string): string | undefined {
  const escaped = new RegExp(`<div\\s[^<>]*?\\b${COPY_TOKEN}="([^"<>]*)"`, 'i').exec(html)?.[1]
  return escaped ? decodeXmlEntities(escaped) : undefined
}

/**
 * On paragraphs whose list counts as pages of the web can't: "level2". What shows their number is marked "ignore", as word
 * processors do by styles, which would have them take it away.
 */
export const LIST_FACT = 'data-list'

export interface CopiedParagraph {
  /** Its element without the list around it. */
  readonly html: string
  readonly list?: 'ul' | 'ol' | undefined
  /** Of the list, from 0. */
  readonly level?: number | undefined
  /** Its number, which a list that begins with it begins with. */
  readonly number?: number | undefined
  /** How its list counts, as pages of the web say it, if not in digits. */
  readonly numerals?: ListNumerals | undefined
  /** Numbers and bullets stand on the right, where a list has room for them only if it begins with such an item. */
  readonly isRightToLeft?: boolean | undefined
}

/** Letters or Roman numbers, small or large. */
export type ListNumerals = 'a' | 'A' | 'i' | 'I'

/** Paragraphs with lists as other programs know them: those of inner levels stand between the items. */
export function withLists(paragraphs: readonly CopiedParagraph[]): string {
  let html = ''
  const open: { readonly list: 'ul' | 'ol'; readonly numerals: ListNumerals | undefined }[] = []
  const close = (depth: number) => {
    while (open.length > depth) html += `</${open.pop()!.list}>`
  }
  for (const { html: own, list, level: given = 0, number = 1, numerals, isRightToLeft } of paragraphs) {
    const level = Math.min(8, given)
    const isSame = open[level]?.list === list && open[level]?.numerals === numerals
    close(!list ? 0 : isSame ? level + 1 : level)
    while (list && open.length <= level) {
      const isOwn = open.length === level
      const type = isOwn && numerals ? ` type="${numerals}"` : ''
      const start = isOwn && list === 'ol' && number > 1 ? ` start="${number}"` : ''
      open.push({ list, numerals: isOwn ? numerals : undefined })
      html += `<${list}${type}${start}${isRightToLeft ? ' dir="rtl"' : ''}>`
    }
    html += own
  }
  close(0)
  return html
}
