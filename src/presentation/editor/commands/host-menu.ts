import type { CommandItem } from '@/ui/commands'
import type { MenuItem } from '@/ui/menu'
import { type MenuItemSource, resolveMenuItems } from '@/ui/menu'
import type { PptxDeckSelection, PptxElement } from '../../model'

/** What the menu of the slide is about when a host is asked for its entries, and again when one is chosen. */
export interface SlideMenuContext {
  readonly slideId: string
  /** Nothing when the menu was opened on the bare slide. */
  readonly element?: PptxElement
  readonly selection: PptxDeckSelection
  readonly readonly: boolean
  /** Several people work on the presentation. */
  readonly isCoauthoring: boolean
}

export interface HostMenuItem extends MenuItem {
  readonly action?: (context: SlideMenuContext) => unknown
  readonly children?: readonly HostMenuItem[]
}

export type HostMenuSource = MenuItemSource<HostMenuItem, SlideMenuContext>

/** The host's entries, which run by themselves. Their ids can't be mistaken for those of our own. */
export async function hostMenuItems(
  source: HostMenuSource,
  context: () => SlideMenuContext,
): Promise<readonly CommandItem[]> {
  const commandOf =
    (prefix: string) =>
    ({ action, children, ...item }: HostMenuItem, index: number): CommandItem => {
      const id = `${prefix}${index}:${item.id}`
      return {
        ...item,
        id,
        ...(action && { run: () => action(context()) }),
        ...(children && { children: children.map(commandOf(`${id}/`)) }),
      }
    }
  const items = (await resolveMenuItems(source, context())).map(commandOf('host:'))
  return items.map((item, index) => (index === 0 ? { separatorBefore: true, ...item } : item))
}
