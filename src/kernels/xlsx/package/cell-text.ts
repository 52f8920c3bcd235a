import { escapeXml10Text } from '@/ooxml'

/** Characters that XML can't hold stand in cell texts as `_xHHHH_`, and an underscore before such a form as `_x005F_`. */
export function unescapeCellText(text: string): string {
  if (!text.includes('_x')) return text
  return text.replace(/_x([0-9A-Fa-f]{4})_/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
}

/** The text in characters that XML can hold, for an attribute or element that is still to be escaped. */
export function encodeCellText(text: string): string {
  return text.replace(
    // oxlint-disable-next-line no-control-regex -- these are what can't be written
    /_(?=x[0-9A-Fa-f]{4}_)|[\u0000-\u0008\u000b\u000c\u000d\u000e-\u001f\ufffe\uffff]|[\ud800-\udbff](?![\udc00-\udfff])|(?<![\ud800-\udbff])[\udc00-\udfff]/g,
    (character) => `_x${character.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}_`,
  )
}

export const escapeCellText = (text: string): string => escapeXml10Text(encodeCellText(text))

/** Names of columns stand in attributes, where line breaks and tabs are written in the same way. */
export function encodeColumnName(name: string): string {
  return encodeCellText(name).replace(/[\n\t]/g, (mark) => (mark === '\n' ? '_x000a_' : '_x0009_'))
}

/** A `t` element. White space at its ends and line breaks survive only with the attribute. */
export function textElement(text: string, prefix = ''): string {
  const keepsSpace = /^\s|\s$|\n/.test(text) ? ' xml:space="preserve"' : ''
  return `<${prefix}t${keepsSpace}>${escapeCellText(text)}</${prefix}t>`
}
