/*
 * Measures a tree of nested items and gives each member a box, working from the leaves up. Every
 * level returns a branch whose parts are relative to its own top left corner, and the level above
 * shifts them as a block. The stem travels up with each branch, so that a parent can line up with
 * its children's members instead of with the middle of all they cover. Connectors take no room and
 * get no part. Fitting boxes into a frame is a separate step that scales and centres them.
 */
import type { Box } from '../placement/scene'
import type { PlacingContext, Size } from './placing'
import { solveConstraints } from './constraints'
import type { Item } from './items'

interface Part extends Box {
  readonly item: Item
}

/** A member with all below it. `stem` is the middle of the member itself. */
interface Branch extends Size {
  readonly parts: readonly Part[]
  readonly stem: { readonly x: number; readonly y: number }
}

/** How boxes get as large as a frame allows. */
export function fittingExtent(boxes: readonly Box[], frame: Box) {
  const left = Math.min(...boxes.map(({ x }) => x))
  const top = Math.min(...boxes.map(({ y }) => y))
  const width = Math.max(1, Math.max(...boxes.map((box) => box.x + box.width)) - left)
  const height = Math.max(1, Math.max(...boxes.map((box) => box.y + box.height)) - top)
  // One scale for both directions keeps proportions, and it may enlarge. Boxes covering 200 by 50
  // in a frame of 100 by 100 get 0.5 and start 37.5 below its top.
  const scale = Math.min(frame.width / width, frame.height / height)
  const [x, y] = [frame.x + (frame.width - width * scale) / 2, frame.y + (frame.height - height * scale) / 2]
  const move = (box: Box): Box => ({
    x: x + (box.x - left) * scale,
    y: y + (box.y - top) * scale,
    width: box.width * scale,
    height: box.height * scale,
  })
  return { scale, move }
}

/**
 * Returns shifted copies, so a branch can be measured first and placed later.
 */
const moved = (branch: Branch, x: number, y: number) =>
  branch.parts.map((part) => ({ ...part, x: part.x + x, y: part.y + y }))

/** A length that the nearest item above has when the item itself has none. */
function inherited(item: Item, type: string): number {
  // A stored 0 counts as a value and ends the search. The search may go above the root that is
  // being measured.
  for (let at: Item | undefined = item; at; at = at.parent) if (at.values[type] !== undefined) return at.values[type]
  return 0
}

/** Where the members of a tree stand, as large as they want to be. */
export function measureHierarchy(root: Item, sizeOf: (item: Item) => Size, context: PlacingContext): Branch {
  const measure = (item: Item): Branch => {
    const { type } = item.algorithm
    if (type !== 'hierRoot' && type !== 'hierChild') {
      const size = sizeOf(item)
      return { ...size, parts: [{ item, x: 0, y: 0, ...size }], stem: { x: size.width / 2, y: size.height / 2 } }
    }
    // An item's constraints are solved on the way down, because the gaps and sizes read next come
    // from them. The root is left out, so its values must be set before the call.
    if (item !== root) solveConstraints(item, context)
    return type === 'hierRoot' ? measureRoot(item) : measureChildren(item)
  }

  const measureChildren = (item: Item): Branch => {
    const { linDir = 'fromL', chAlign, secLinDir } = item.algorithm.parameters
    const branches = item.children
      .filter(({ algorithm }) => algorithm.type !== 'conn')
      .map(measure)
      .filter(({ parts }) => parts.length > 0)
    if (branches.length === 0) return { width: 0, height: 0, parts: [], stem: { x: 0, y: 0 } }
    const isAcross = /^from[LR]$/.test(linDir)
    const gap = inherited(item, 'sibSp')
    const space = item.values.secSibSp ?? gap
    // Two beside each other, then the next two.
    const lines = secLinDir ? chunks(branches, 2) : [branches]
    // The line is a fresh array, so reversing it leaves the item's own children in order.
    if (linDir === 'fromR' || linDir === 'fromB') for (const line of lines) line.reverse()
    // Lengths are added up along `main`, while `cross` is the direction in which lines follow each
    // other.
    const [main, cross] = isAcross ? (['width', 'height'] as const) : (['height', 'width'] as const)
    const lengths = lines.map((line) => line.reduce((sum, one) => sum + one[main], gap * (line.length - 1)))
    const longest = Math.max(...lengths)
    const placed: { branch: Branch; x: number; y: number }[] = []
    let aside = 0
    for (const [number, line] of lines.entries()) {
      const depth = Math.max(...line.map((one) => one[cross]))
      // Members of one level share an edge; those that hang have their stems in a line.
      const stems = line.map(({ stem }) => (isAcross ? stem.y : stem.x))
      let at = secLinDir ? 0 : (longest - lengths[number]!) / 2
      for (const [i, branch] of line.entries()) {
        const free = depth - branch[cross]
        // With `ctr`, each branch moves until its stem meets the farthest one: stems at 10 and 25
        // give shifts of 15 and 0.
        const off = chAlign === 'r' || chAlign === 'b' ? free : chAlign === 'ctr' ? Math.max(...stems) - stems[i]! : 0
        placed.push(isAcross ? { branch, x: at, y: aside + off } : { branch, x: aside + off, y: at })
        at += branch[main] + gap
      }
      aside += depth + space
    }
    const parts = placed.flatMap(({ branch, x, y }) => moved(branch, x, y))
    const [first, last] = [placed[0]!, placed.at(-1)!]
    // Halfway between the stems of the first and the last branch, whatever lies between. Stems at
    // 50 and 290 give 170. Lines of two use the middle of the whole block instead.
    const middle = (axis: 'x' | 'y') =>
      (first[axis] + first.branch.stem[axis] + last[axis] + last.branch.stem[axis]) / 2
    // Taken from the placed parts, because lining up stems can push a branch beyond the depth of
    // its line, and `aside` ends with a space too many.
    const total = Math.max(...parts.map((part) => (isAcross ? part.y + part.height : part.x + part.width)))
    const size = isAcross ? { width: longest, height: total } : { width: total, height: longest }
    return {
      ...size,
      parts,
      stem: secLinDir ? { x: size.width / 2, y: size.height / 2 } : { x: middle('x'), y: middle('y') },
    }
  }

  const measureRoot = (item: Item): Branch => {
    const { hierAlign = 'tCtrCh' } = item.algorithm.parameters
    const own = item.children.filter(({ algorithm }) => algorithm.type !== 'conn')
    // The first child that is no hierarchy itself is the member. Without one the branch is empty,
    // and whatever hangs below is left out.
    const head = own.find(({ algorithm }) => algorithm.type !== 'hierChild' && algorithm.type !== 'hierRoot')
    if (!head) return { width: 0, height: 0, parts: [], stem: { x: 0, y: 0 } }
    const member = measure(head)
    const space = inherited(item, 'sp')
    const gap = inherited(item, 'sibSp')
    const rest = own.filter((one) => one !== head)
    const isHelpers = ({ children }: Item) => {
      const nodes = children.filter(({ algorithm }) => algorithm.type !== 'conn')
      return nodes.length > 0 && nodes.every(({ point }) => point.kind === 'asst')
    }
    // Assistants are taken out of their container and measured one by one, since they are placed
    // in pairs here and not as a line.
    const helpers = rest
      .filter(isHelpers)
      .flatMap(({ children }) => children.filter(({ algorithm }) => algorithm.type !== 'conn').map(measure))
    const members = rest.filter((one) => !isHelpers(one)).map(measure)
    // Empty branches must go, or each would still add a space.
    const below = members.filter(({ parts }) => parts.length > 0)
    const isAcross = /^[lr]/.test(hierAlign)
    const isBefore = /^[rb]/.test(hierAlign)
    const [main, cross] = isAcross ? (['width', 'height'] as const) : (['height', 'width'] as const)
    const axis = isAcross ? 'y' : 'x'
    // Positions are relative to the member's corner. Those across may be negative until `least` is
    // taken off at the end.
    const placed: { branch: Branch; main: number; cross: number }[] = [{ branch: member, main: 0, cross: 0 }]
    const stem = member.stem[axis]
    let at = member[main] + space
    // Assistants stand on both sides of the line that leads on.
    for (const pair of chunks(helpers, 2)) {
      for (const [i, helper] of pair.entries()) {
        // With the stem at 50, a gap of 20 and helpers 60 wide, the first covers -20 to 40 and the
        // second starts at 60.
        placed.push({ branch: helper, main: at, cross: i === 0 ? stem - gap / 2 - helper[cross] : stem + gap / 2 })
      }
      at += Math.max(...pair.map((one) => one[main])) + space
    }
    for (const branch of below) {
      // The offset is a share of the member's own extent: 0.25 of 200 is 50.
      const off = (item.values.alignOff ?? 0) * member[cross]
      const edge = /^[tb][lLrR]$|^[lr][tTbB]$/.exec(hierAlign)?.[0].slice(1).toUpperCase()
      // An edge sets the branch in from that side of the member: 200 - 50 - 80 puts a branch of 80
      // at 70. Otherwise the branch's stem meets the member's, or with `Des` the middle of the
      // whole branch does.
      const place =
        edge === 'L' || edge === 'T'
          ? off
          : edge === 'R' || edge === 'B'
            ? member[cross] - off - branch[cross]
            : stem - (hierAlign.endsWith('Des') ? branch[cross] / 2 : branch.stem[axis])
      placed.push({ branch, main: at, cross: place })
      at += branch[main] + space
    }
    // A child branch 300 wide centred below a member of 100 starts at -100, so everything moves by
    // 100 and the member's stem goes from 50 to 150.
    const least = Math.min(...placed.map((one) => one.cross))
    const length = Math.max(...placed.map((one) => one.main + one.branch[main]))
    const depth = Math.max(...placed.map((one) => one.cross + one.branch[cross])) - least
    const parts = placed.flatMap(({ branch, main: along, cross: aside }) => {
      // Mirrors the order for a member at the bottom or right. With a member of 40, a space of 20
      // and a branch of 60, the length is 120, the member starts at 80 and the branch at 0.
      const start = isBefore ? length - along - branch[main] : along
      return isAcross ? moved(branch, start, aside - least) : moved(branch, aside - least, start)
    })
    const headStart = isBefore ? length - member[main] : 0
    return isAcross
      ? { width: length, height: depth, parts, stem: { x: headStart + member.stem.x, y: stem - least } }
      : { width: depth, height: length, parts, stem: { x: stem - least, y: headStart + member.stem.y } }
  }
  return measure(root)
}

/**
 * The last group is shorter when the count does not divide evenly, and an empty list gives no
 * groups.
 */
const chunks = <One>(all: readonly One[], size: number): One[][] =>
  Array.from({ length: Math.ceil(all.length / size) }, (_, i) => all.slice(i * size, (i + 1) * size))
