import { type VsdxElement, vsdxDeepEqual, type VsdxShape } from '@/diagram/model'
import { evaluateFormula, type FormulaValue, Unknown } from '../sheet/formula'
import { cellColor, isNoPaint } from '../sheet/palette'
import { formulaOf, numberOf, type ShapeCells } from '../sheet/shape-cells'
import { type Paints, readFill, readLine } from './paint'

/**
 * Signs on a device, such as the ports of a switch, have colours that the file guards. They aren't painted with their
 * group, but follow from the colour beneath them, so that they can be seen there.
 */
const GUARDED = { FillForegnd: 'fill', LineColor: 'stroke' } as const
type GuardedCell = keyof typeof GUARDED
const GUARDED_CELLS = Object.keys(GUARDED) as readonly GuardedCell[]
const FILL_KINDS = ['fillGradient', 'fillPatternCode', 'fillBackground'] as const

const MOST_STEPS = 16

/** How the shapes of a group look at the moment. */
class GroupColors {
  private readonly looks: ReadonlyMap<ShapeCells | undefined, VsdxElement>

  constructor(
    private readonly group: ShapeCells,
    shape: VsdxShape,
    private readonly paints: Paints,
  ) {
    const members = (shape.children ?? []).map((member, i) => [memberCells(group, i), member] as const)
    this.looks = new Map<ShapeCells | undefined, VsdxElement>([[group, shape], ...members])
  }

  /** What the formula makes of a member's guarded colour; nothing where it isn't guarded or can't be told. */
  guarded(index: number, name: GuardedCell): string | undefined {
    const cells = memberCells(this.group, index)
    const formula = cells?.formulaAt('', '', name)
    if (!cells || !formula || !/^GUARD\(/i.test(formula)) return undefined
    try {
      const value = this.valueOf(cells, formula, formulaOf(cells.sheet.cells.get(name)) === undefined, 0)
      return cellColor(String(value), this.paints.colors)
    } catch (error) {
      if (error instanceof Unknown) return undefined
      throw error
    }
  }

  private valueOf(cells: ShapeCells, formula: string, isInherited: boolean, steps: number): FormulaValue {
    if (steps > MOST_STEPS) throw new Unknown(formula)
    return evaluateFormula(formula, {
      power: cells.context.power,
      reference: (name) => {
        const [sheet, cell] = name.includes('!') ? (name.split('!') as [string, string]) : ['', name]
        return this.cellOf(sheet ? cells.named(sheet, isInherited) : cells, cell, steps + 1)
      },
    })
  }

  private cellOf(cells: ShapeCells, name: string, steps: number): FormulaValue {
    if (name in GUARDED) return this.seenColor(cells, GUARDED[name as GuardedCell])
    const [section, row = ''] = name.split('.')
    if (section !== 'User') {
      const value = cells.numberAt('', '', name)
      if (value === undefined) throw new Unknown(name)
      return value
    }
    const formula = cells.formulaAt('User', row, 'Value')
    const own = cells.sheet.sections.get('User')?.rows.get(row)?.cells.get('Value')
    if (formula) return this.valueOf(cells, formula, formulaOf(own) === undefined, steps)
    const value = cells.rowText('User', row, 'Value')
    if (value === undefined) throw new Unknown(name)
    return numberOf(value) ?? value
  }

  private seenColor(cells: ShapeCells, field: 'fill' | 'stroke'): string {
    const seen = this.looks.get(cells)?.[field]
    if (seen && !isNoPaint(seen)) return seen.toLowerCase()
    const read = field === 'fill' ? readFill(cells, this.paints).fill : readLine(cells, this.paints).stroke
    if (!read || isNoPaint(read)) throw new Unknown(field)
    return read
  }
}

const memberCells = (group: ShapeCells, index: number): ShapeCells | undefined =>
  group.context.shapes.get(group.sheet.shapes[index]?.id ?? -1)

const hasMembersOf = (group: ShapeCells, { children }: VsdxShape) => children?.length === group.sheet.shapes.length

/**
 * A group after it was painted, with the guarded colours of its members. What was `given` to a member by itself stays,
 * as do colours that didn't follow from the formula before.
 */
export function withGuardedColors(
  cells: ShapeCells,
  [before, given, after]: readonly [VsdxShape, VsdxShape, VsdxShape],
  paints: Paints,
): VsdxShape {
  if (![before, given, after].every((shape) => hasMembersOf(cells, shape))) return after
  const [was, is] = [new GroupColors(cells, before, paints), new GroupColors(cells, after, paints)]
  const children = after.children!.map((member, i) => {
    const [old, sent] = [before.children![i]!, given.children![i]!]
    if (member.kind !== 'shape' || old.kind !== 'shape' || sent.kind !== 'shape') return member
    let next: Record<string, unknown> & VsdxShape = { ...member }
    for (const name of GUARDED_CELLS) {
      const field = GUARDED[name]
      const color = sent[field] === old[field] ? is.guarded(i, name) : undefined
      if (!color || was.guarded(i, name) !== old[field]?.toLowerCase()) continue
      next = { ...next, [field]: color }
      if (field === 'stroke') continue
      for (const kind of FILL_KINDS) {
        if (old[kind] === undefined) delete next[kind]
        else next = { ...next, [kind]: old[kind] }
      }
    }
    const own = memberCells(cells, i)
    const whole = own && next.children ? withGuardedColors(own, [old, sent, next], paints) : next
    return vsdxDeepEqual(whole, member) ? member : whole
  })
  return children.some((child, i) => child !== after.children![i]) ? { ...after, children } : after
}

/** The cells of a group's member whose colours are just what their guarded formulas make of them. */
export function lawfulColors(
  cells: ShapeCells,
  shape: VsdxShape,
  index: number,
  paints: Paints,
): readonly GuardedCell[] {
  const member = shape.children?.[index]
  if (!member || !hasMembersOf(cells, shape)) return []
  const colors = new GroupColors(cells, shape, paints)
  return GUARDED_CELLS.filter((name) => {
    const color = colors.guarded(index, name)
    return color !== undefined && color === member[GUARDED[name]]?.toLowerCase()
  })
}
