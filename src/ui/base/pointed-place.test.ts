/*
 * Zooms a small model of a scrolling stage in steps and checks which point of the page lies under
 * a pointer that stays still. The model limits its scroll as a browser does, which leaves
 * `PointedPlace` a remainder to make up for later.
 */
import { expect, test } from 'vitest'
import { PointedPlace } from './pointed-place'

/** A page of 500 by 500 pixels at 100 %, in the middle of a window of 1000 by 1000. */
class Stage {
  zoom = 1
  private scroll = { x: 0, y: 0 }

  private get reach() {
    return Math.max(0, 500 * this.zoom - 1000)
  }
  private within = (value: number) => Math.max(0, Math.min(this.reach, value))

  get scrollLeft() {
    return this.scroll.x
  }
  set scrollLeft(x: number) {
    this.scroll.x = this.within(x)
  }
  get scrollTop() {
    return this.scroll.y
  }
  set scrollTop(y: number) {
    this.scroll.y = this.within(y)
  }

  private corner = () => Math.max(0, 500 - 250 * this.zoom)
  toPage = ({ x, y }: { x: number; y: number }) => ({
    x: (x - this.corner() + this.scroll.x) / this.zoom,
    y: (y - this.corner() + this.scroll.y) / this.zoom,
  })
  toScreen = ({ x, y }: { x: number; y: number }) => ({
    x: x * this.zoom + this.corner() - this.scroll.x,
    y: y * this.zoom + this.corner() - this.scroll.y,
  })
}

test('what is pointed at near the edge of a page comes back under the pointer, unless the view was moved', () => {
  const stage = new Stage()
  const pointed = new PointedPlace()
  const pointer = { x: 300, y: 650 }
  const zoomTo = (zoom: number) => {
    // The place has to be turned into page coordinates before the zoom changes, as `toPage`
    // reckons with the current one.
    const place = stage.toPage(pointed.find(pointer, stage))
    stage.zoom = zoom
    pointed.bringTo(pointer, stage, stage.toScreen(place))
    return stage.toPage(pointer).x
  }
  expect(stage.toPage(pointer)).toEqual({ x: 50, y: 400 })
  // At 2 the point 50 stands at 100 on the screen, and no scroll can bring it to 300, where 150
  // lies instead. At 4 it is 75; at 8 a scroll of 100 brings 50 back.
  expect([2, 4, 8, 1, 8].map(zoomTo)).toEqual([150, 75, 50, 50, 50])
  // The scroll goes from 100 to 900, so the remembered place is dropped and (300 + 900) / 8 = 150
  // counts from here.
  stage.scrollLeft += 800
  expect(zoomTo(4)).toBe(150)
})
