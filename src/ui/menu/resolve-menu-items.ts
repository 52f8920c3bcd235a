/** Items as they are, or made for what the menu was opened on. */
export type MenuItemSource<Item, Context> =
  | readonly Item[]
  | ((context: Context) => readonly Item[] | Promise<readonly Item[]>)
  | null
  | undefined

export async function resolveMenuItems<Item, Context>(
  source: MenuItemSource<Item, Context>,
  context: Context,
): Promise<readonly Item[]> {
  return (typeof source === 'function' ? await source(context) : source) ?? []
}
