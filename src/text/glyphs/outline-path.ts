const rounded = (value: number) => Math.round(value * 10) / 10

/** SVG path data in which every step is relative, so that the shape can be put behind a move to any place. */
export class OutlinePath {
  data = ''
  private x = 0
  private y = 0
  private startX = 0
  private startY = 0

  moveTo(x: number, y: number): void {
    this.step('m', [x, y])
    this.startX = this.x
    this.startY = this.y
  }

  lineTo(x: number, y: number): void {
    const [dx, dy] = [rounded(rounded(x) - this.x), rounded(rounded(y) - this.y)]
    if (dx && dy) this.step('l', [x, y])
    else {
      if (dx || dy) this.data += dx ? `h${dx}` : `v${dy}`
      this.x = rounded(x)
      this.y = rounded(y)
    }
  }

  /** Control points and the end: one point before it makes the curve quadratic, two make it cubic. */
  curveTo(...points: readonly number[]): void {
    this.step(points.length === 4 ? 'q' : 'c', points)
  }

  close(): void {
    this.data += 'z'
    this.x = this.startX
    this.y = this.startY
  }

  /** Each place is rounded, not each step: else the errors would add up. */
  private step(command: string, points: readonly number[]): void {
    const places = points.map(rounded)
    const steps = places.map((place, at) => rounded(place - (at % 2 ? this.y : this.x)))
    this.data += command + steps.join(' ').replaceAll(' -', '-')
    this.x = places.at(-2)!
    this.y = places.at(-1)!
  }
}
