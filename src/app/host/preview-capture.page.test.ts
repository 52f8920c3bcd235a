/*
 * Takes previews of small documents built in a real page and measures the pictures that come out.
 * The HTML carries the marks by which the capture finds a page, a canvas, a picture or a book.
 * Expected sizes follow from the layout, scaled to a width of 480. The last tests cover the steps
 * around a capture: waiting until a surface has come to rest, and marking an element while it is
 * being captured.
 */
import { afterEach, expect, test } from 'vitest'
import { drawnTexts, previewMarks, registerEpubPreview } from '@/core/host'
import { captureDocumentPreview, waitForPreviewSurface, withCaptureMarker } from './preview-capture'

afterEach(() => document.body.replaceChildren())

/**
 * Writes a mark, an object of attribute names and values, as HTML attributes.
 */
const marked = (mark: object) =>
  Object.entries(mark)
    .map(([name, value]) => `${name}="${value}"`)
    .join(' ')

/**
 * The section has to be in the document with a size of its own, or nothing inside it would be laid
 * out.
 */
function surface(html: string): HTMLElement {
  const element = document.createElement('section')
  element.style.cssText = 'width: 800px; height: 600px'
  element.innerHTML = html
  document.body.append(element)
  return element
}

async function sizeOf(url: string | undefined): Promise<[number, number]> {
  const image = new Image()
  image.src = url!
  await image.decode()
  return [image.naturalWidth, image.naturalHeight]
}

test('a drawn page is copied from its canvas, small ones larger', async () => {
  const shown = surface(`<div ${marked(previewMarks.page)} style="width: 240px; height: 336px">
    <canvas ${marked(previewMarks.canvas)} data-rendered="true" width="240" height="336"></canvas></div>`)
  // The canvas is 240 wide, so it is doubled: 240 by 336 becomes 480 by 672.
  expect(await sizeOf(await captureDocumentPreview(shown))).toEqual([480, 672])
})

test('a long page without canvas is rendered down to its cut', async () => {
  const shown = surface(`<div ${marked(previewMarks.surface)}
    style="width: 600px; height: 2000px; background: white">Text</div>`)
  // At 480 / 600 = 0.8 the whole page would be 1600 high. The picture ends at 672, which is 840
  // pixels down the page.
  expect(await sizeOf(await captureDocumentPreview(shown))).toEqual([480, 672])
})

test('what stands beside a page belongs to its picture', async () => {
  const shown = surface(`<div ${marked(previewMarks.page)} style="position: relative; width: 200px; height: 100px">
    <div ${marked(previewMarks.beside)} style="position: absolute; left: 100%; width: 200px">Deleted</div></div>`)
  // The page and the note beside it are 400 wide together and 100 high; times 1.2 that is 480 by
  // 120.
  expect(await sizeOf(await captureDocumentPreview(shown))).toEqual([480, 120])
})

test('a page has the dots that its style sheet draws', async () => {
  const shown = surface(`<div ${marked({ ...previewMarks.page, ...drawnTexts('data-dots', 'data-above') })}
    style="width: 300px; height: 100px; background: white">
    <b data-dots="${'■'.repeat(9)}" style="display: inline-block; width: 200px; height: 50px; font-size: 40px"></b></div>`)
  const image = new Image()
  image.src = (await captureDocumentPreview(shown))!
  await image.decode()
  const context = Object.assign(document.createElement('canvas'), { width: 480, height: 160 }).getContext('2d')!
  context.drawImage(image, 0, 0)
  // The page is white and its squares stand only in an attribute, so dark values show that the
  // style sheet's drawing got into the picture.
  expect(context.getImageData(0, 0, 480, 160).data.some((value) => value < 100)).toBe(true)
})

test('a picture is taken as its editor shows it: here turned, and without its right half', async () => {
  const canvas = document.createElement('canvas')
  canvas.width = 100
  canvas.height = 50
  const context = canvas.getContext('2d')!
  context.fillStyle = '#ff0000'
  // Just the left half is red; the right half stays transparent.
  context.fillRect(0, 0, 50, 50)
  const shown = surface(`<div ${marked(previewMarks.pictureFrame)}
    style="position: relative; overflow: hidden; width: 50px; height: 40px; transform: rotate(90deg)"><img
    ${marked(previewMarks.picture)} style="position: absolute; width: 100px; height: 50px" src="${canvas.toDataURL()}"></div>`)
  await shown.querySelector('img')!.decode()
  const preview = await captureDocumentPreview(shown)
  // Turned by 90 degrees, the frame of 50 by 40 shows as 40 by 50. Times 12 that is 480 by 600.
  expect(await sizeOf(preview)).toEqual([480, 600])
  const image = new Image()
  image.src = preview!
  await image.decode()
  context.drawImage(image, 0, 0, 100, 50)
  // The turn puts the frame's right edge at the bottom. Row 48 of 50 is thus close to the cut and
  // is red only if the transparent half was left out. Column 50 of this canvas was transparent
  // before the preview was drawn over it.
  const [red, green] = context.getImageData(50, 48, 1, 1).data
  expect([red! > 240, green! < 20]).toEqual([true, true])
})

test('pictures and books show themselves', async () => {
  const canvas = document.createElement('canvas')
  canvas.width = 100
  canvas.height = 50
  const shown = surface(`<img ${marked(previewMarks.picture)} src="${canvas.toDataURL()}">`)
  await shown.querySelector('img')!.decode()
  expect(await sizeOf(await captureDocumentPreview(shown))).toEqual([480, 240])

  const reader = surface(`<div ${marked(previewMarks.book)}></div>`)
  expect(await captureDocumentPreview(reader)).toBeUndefined()
  // The title has 240 characters, and the cover must keep its size all the same.
  registerEpubPreview(reader.firstElementChild!, () => ({ title: '很长的标题 '.repeat(40), author: 'A' }))
  expect(await sizeOf(await captureDocumentPreview(reader))).toEqual([480, 360])
})

test('only a page at rest is taken, and none from a surface that is gone', async () => {
  const shown = surface(`<div ${marked(previewMarks.surface)}>…</div>`)
  const page = shown.firstElementChild as HTMLElement
  const start = performance.now()
  const waiting = waitForPreviewSurface(shown)
  const typing = setInterval(() => (page.textContent += '.'), 100)
  setTimeout(() => clearInterval(typing), 600)
  expect(await waiting).toBe(page)
  // The text changes until about 600 ms, so the page must also have stayed still for a while after
  // that.
  expect(performance.now() - start).toBeGreaterThan(800)
  // The surface goes while the wait is on. The wait has to end without a page instead of going on.
  const gone = waitForPreviewSurface(shown)
  shown.remove()
  expect(await gone).toBeUndefined()
})

test('a page is taken once its pictures have been read', async () => {
  const shown = surface(`<div ${marked(previewMarks.page)}>…<i ${marked(previewMarks.coming)}></i></div>`)
  const start = performance.now()
  setTimeout(() => shown.querySelector('i')!.remove(), 1000)
  expect(await waitForPreviewSurface(shown)).toBe(shown.firstElementChild)
  expect(performance.now() - start).toBeGreaterThan(1000)
})

test('nested captures leave the marker as it was', async () => {
  const element = surface('')
  // With a value set beforehand, the test can tell restoring the marker from merely removing it.
  // The inner capture must likewise leave the outer one's `true` in place.
  element.dataset.qrnKitCapturing = 'false'
  await withCaptureMarker(element, async () => {
    await withCaptureMarker(element, async () => {})
    expect(element.dataset.qrnKitCapturing).toBe('true')
  })
  expect(element.dataset.qrnKitCapturing).toBe('false')
})
