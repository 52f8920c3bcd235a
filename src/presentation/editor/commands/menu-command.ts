/*
 * Lets a menu item carry its own action and nested commands.
 */
import type { MenuItem } from '@/ui/menu'

export interface MenuCommand extends MenuItem {
  readonly run?: () => unknown
  readonly children?: readonly MenuCommand[]
}
