/*
 * Turns transform elements into pixel boxes and carries those boxes across the border of a group.
 * Reading settles the units first, so the conversions work on pixels and degrees alone. Both
 * directions share the same scale per axis and work on centres measured from the group's middle:
 * outwards a centre is scaled, flipped, then turned, and inwards the same steps are undone in
 * reverse order. Each conversion returns a new box and leaves its arguments alone.
 */
import { childOf, flagOf, numberOf, type XmlElement } from '../xml/element'

/** A place in pixels, before rotation; degrees clockwise. */
export interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly rotation: number
  readonly flipH: boolean
  readonly flipV: boolean
}

/** A group: its own box, and the part of its inner coordinates that is stretched over it. */
export interface GroupFrame {
  readonly box: Box
  readonly inner: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
}

/**
 * Missing or unreadable lengths count as 0; 952500 becomes 100 pixels.
 */
const emu = (text: string | undefined) => (numberOf(text) ?? 0) / 9525

/** Reads an `a:xfrm` or `p:xfrm`; nothing when it doesn't say how large the shape is. */
export function readBox(transform: XmlElement | undefined): Box | undefined {
  const size = childOf(transform, 'a:ext')?.attributes
  if (!transform || !size) return undefined
  const offset = childOf(transform, 'a:off')?.attributes
  const { rot, flipH, flipV } = transform.attributes
  // Angles are stored in 60,000ths of a degree, so a `rot` of 5400000 becomes 90.
  return {
    x: emu(offset?.x),
    y: emu(offset?.y),
    width: emu(size.cx),
    height: emu(size.cy),
    rotation: (numberOf(rot) ?? 0) / 60_000,
    flipH: flagOf(flipH) ?? false,
    flipV: flagOf(flipV) ?? false,
  }
}

export function readGroupFrame(transform: XmlElement | undefined): GroupFrame | undefined {
  const box = readBox(transform)
  if (!box) return undefined
  const offset = childOf(transform, 'a:chOff')?.attributes
  const size = childOf(transform, 'a:chExt')?.attributes
  // Without `a:chExt` the inner area is the box itself, which makes both scales 1 and keeps
  // members where they are.
  return {
    box,
    inner: size ? { x: emu(offset?.x), y: emu(offset?.y), width: emu(size.cx), height: emu(size.cy) } : box,
  }
}

/** Upright boxes stretch along their own axes, lying ones the other way round. */
const isLying = (rotation: number) => {
  // The second remainder lifts negative angles into 0 to 180: -90 becomes 90 and counts as lying,
  // as does 270.
  const turned = ((rotation % 180) + 180) % 180
  return turned >= 45 && turned < 135
}

/**
 * Turns a point about the origin; as y grows downwards, positive degrees go clockwise.
 */
const turn = (degrees: number, x: number, y: number): readonly [number, number] => {
  const radians = (degrees / 180) * Math.PI
  const [sine, cosine] = [Math.sin(radians), Math.cos(radians)]
  return [x * cosine - y * sine, x * sine + y * cosine]
}

const normal = (degrees: number) => {
  const value = ((degrees % 360) + 360) % 360
  // Rounding can leave a hair less than a full turn, which should compare as 0.
  return value > 359.99999 ? 0 : value
}

/**
 * An inner side of 0 can't be divided by, so that axis keeps its size.
 */
const scaleOf = ({ box, inner }: GroupFrame): readonly [number, number] => [
  inner.width ? box.width / inner.width : 1,
  inner.height ? box.height / inner.height : 1,
]

/** The box of a group's member as it stands outside the group. */
export function outOfGroup(member: Box, frame: GroupFrame): Box {
  const { box, inner } = frame
  const [sx, sy] = scaleOf(frame)
  const [wx, wy] = isLying(member.rotation) ? [sy, sx] : [sx, sy]
  const [width, height] = [member.width * wx, member.height * wy]
  // Seen from the group's middle.
  let cx = (member.x + member.width / 2 - inner.x) * sx - box.width / 2
  // With an inner width of 200 over a box 100 wide, a member at 50 with width 100 gets (50 + 50) *
  // 0.5 - 50 = 0, the middle.
  let cy = (member.y + member.height / 2 - inner.y) * sy - box.height / 2
  if (box.flipH) cx = -cx
  if (box.flipV) cy = -cy
  const [tx, ty] = box.rotation ? turn(box.rotation, cx, cy) : [cx, cy]
  // One flip reverses the sense of rotation, two cancel out: a member at 30 in a group flipped
  // once ends at 330.
  const isMirrored = box.flipH !== box.flipV
  return {
    x: box.x + box.width / 2 + tx - width / 2,
    y: box.y + box.height / 2 + ty - height / 2,
    width,
    height,
    rotation: normal((isMirrored ? -member.rotation : member.rotation) + box.rotation),
    flipH: member.flipH !== box.flipH,
    flipV: member.flipV !== box.flipV,
  }
}

/** The opposite of `outOfGroup`. */
export function intoGroup(outside: Box, frame: GroupFrame): Box {
  const { box, inner } = frame
  const [sx, sy] = scaleOf(frame)
  const isMirrored = box.flipH !== box.flipV
  const turned = outside.rotation - box.rotation
  // The member's own rotation has to be known before its size, since it decides which scale
  // belongs to which side.
  const rotation = normal(isMirrored ? -turned : turned)
  const [wx, wy] = isLying(rotation) ? [sy, sx] : [sx, sy]
  // A group box without width or height gives a scale of 0; dividing by 1 instead keeps the
  // numbers finite.
  const [width, height] = [outside.width / (wx || 1), outside.height / (wy || 1)]
  const tx = outside.x + outside.width / 2 - box.x - box.width / 2
  const ty = outside.y + outside.height / 2 - box.y - box.height / 2
  let [cx, cy] = box.rotation ? turn(-box.rotation, tx, ty) : [tx, ty]
  if (box.flipH) cx = -cx
  if (box.flipV) cy = -cy
  return {
    x: (cx + box.width / 2) / (sx || 1) + inner.x - width / 2,
    y: (cy + box.height / 2) / (sy || 1) + inner.y - height / 2,
    width,
    height,
    rotation,
    flipH: outside.flipH !== box.flipH,
    flipV: outside.flipV !== box.flipV,
  }
}
