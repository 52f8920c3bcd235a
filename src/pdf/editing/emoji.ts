import { emojiPicture, isEmoji, signsOf } from '../model'

/** In pixels. Letters are seldom larger on paper, even where a form has large ones. */
const letterSize = 100

/** PNG pictures of all emoji in a text, as this device draws them. */
export async function drawEmoji(text: string): Promise<Record<string, Uint8Array>> {
  const signs = [...new Set(signsOf(text).filter(isEmoji))]
  if (signs.length === 0) return {}
  const { createOpenFontResolver, isDrawnAsBox } = await import('@/text/fonts/view')
  if (signs.some((sign) => isDrawnAsBox(String.fromCodePoint(sign.codePointAt(0)!)))) {
    // Without a connection there are the device's own.
    await createOpenFontResolver()
      .resolve({ format: 'pdf', family: 'Noto Color Emoji', characters: signs.join('') })
      .catch(() => {})
  }
  const pictures = await Promise.all(signs.map(async (sign) => [sign, await draw(sign)] as const))
  return Object.fromEntries(pictures)
}

async function draw(sign: string): Promise<Uint8Array> {
  const { side, below } = emojiPicture
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = side * letterSize
  const context = canvas.getContext('2d')!
  context.font = `${letterSize}px "Apple Color Emoji", "Segoe UI Emoji", "Noto Color Emoji", sans-serif`
  context.textAlign = 'center'
  context.fillText(sign, canvas.width / 2, canvas.height - below * letterSize, canvas.width)
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  if (!blob) throw new Error('Canvas PNG encoding failed.')
  return new Uint8Array(await blob.arrayBuffer())
}
