/**
 * Draws a part of the page as a picture that needs nothing from outside. Pictures see nothing of the page, so its styles
 * and images go into them; `faces` are the `@font-face` rules of its fonts.
 */
export async function contentPicture(content: HTMLElement, faces: string): Promise<HTMLImageElement> {
  const { width, height } = content.getBoundingClientRect()
  const copy = content.cloneNode(true) as HTMLElement
  await Promise.all(
    Array.from(copy.querySelectorAll('img, image'), async (image) => {
      const name = image instanceof HTMLImageElement ? 'src' : 'href'
      const address = image.getAttribute(name)
      if (address && !address.startsWith('data:')) image.setAttribute(name, await dataUrlOf(address))
    }),
  )
  const rules = Array.from(document.styleSheets).flatMap((sheet) =>
    Array.from(sheet.cssRules, (rule) => (rule instanceof CSSFontFaceRule ? '' : rule.cssText)),
  )
  const css = [faces, ...rules].join('\n').replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  const markup = new XMLSerializer().serializeToString(copy)
  const image = new Image()
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height + 1}"><foreignObject width="100%" height="100%">` +
      `<div xmlns="http://www.w3.org/1999/xhtml"><style>${css}</style>${markup}</div></foreignObject></svg>`,
  )}`
  await image.decode()
  if (faces) await fontsDrawn(image)
  return image
}

const STEP = 40
const CALM_STEPS = 3
const MOST_STEPS = 75

/**
 * Fonts of a picture load only once it is drawn, and until then their letters are missing. Nothing tells when they are
 * there, but the picture no longer changes.
 */
export async function fontsDrawn(image: HTMLImageElement): Promise<void> {
  const probe = document.createElement('canvas')
  ;[probe.width, probe.height] = [160, 90]
  const context = probe.getContext('2d', { willReadFrequently: true })
  let [before, calm] = ['', 0]
  for (let step = 0; context && step < MOST_STEPS && calm < CALM_STEPS; step++) {
    context.clearRect(0, 0, probe.width, probe.height)
    context.drawImage(image, 0, 0, probe.width, probe.height)
    const now = probe.toDataURL()
    calm = now === before ? calm + 1 : 0
    before = now
    await new Promise((resolve) => setTimeout(resolve, STEP))
  }
}

async function dataUrlOf(address: string): Promise<string> {
  const response = await fetch(address)
  if (!response.ok) throw new Error(`A picture can’t be read: HTTP ${response.status}.`)
  const blob = await response.blob()
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(reader.result as string))
    reader.addEventListener('error', () => reject(reader.error ?? new Error('A picture can’t be read.')))
    reader.readAsDataURL(blob)
  })
}
