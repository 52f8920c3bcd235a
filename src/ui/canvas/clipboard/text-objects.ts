import {
  type OfficeDrawingPayload,
  parseOfficeDrawingPayload,
  TEXT_OBJECT,
  TEXT_OBJECTS_MIME_TYPE,
} from '@/graphics/payloads'
import type { ClipboardReadResult } from './clipboard-content'

export interface TextWithObjects {
  readonly drawing: OfficeDrawingPayload
  /** Without the words that stand for the objects. */
  readonly text: ClipboardReadResult
}

const BLOCKS = 'p, li, h1, h2, h3, h4, h5, h6'

/** Copied text among which charts, diagrams or shapes stood, for editors that put them beside it; nothing without any. */
export function textWithObjects(found: ClipboardReadResult): TextWithObjects | undefined {
  const drawing = parseOfficeDrawingPayload(found.custom[TEXT_OBJECTS_MIME_TYPE] ?? '')
  if (!drawing || !found.html.includes(TEXT_OBJECT)) return undefined
  const page = new DOMParser().parseFromString(found.html, 'text/html')
  for (const object of page.querySelectorAll(`[${TEXT_OBJECT}]`)) {
    const around = object.parentElement
    object.remove()
    if (around?.matches('p, li') && !around.textContent.trim() && !around.querySelector('img')) around.remove()
  }
  const blocks = [...page.querySelectorAll(BLOCKS)].filter((block) => !block.querySelector(BLOCKS))
  const lines = blocks.flatMap(({ textContent }) => textContent.trim() || [])
  const { [TEXT_OBJECTS_MIME_TYPE]: _, ...custom } = found.custom
  return { drawing, text: { ...found, custom, html: page.documentElement.outerHTML, plainText: lines.join('\n') } }
}
