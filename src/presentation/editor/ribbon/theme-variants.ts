/** Sets of colours that go well together. */
export const THEME_VARIANTS: readonly {
  readonly id: string
  readonly name: readonly [english: string, chinese: string]
  /**
   * Digits without a leading '#', by slot name.
   */
  readonly colors: Readonly<Record<string, string>>
}[] = [
  ['harbour', ['Harbour', '海港'], '1B2A3A EEF2F6 2F6DB5 E0782F 7F8C96 E8B021 3FA0B8 5C9E4A'],
  ['orchard', ['Orchard', '果园'], '23321F F2F5EC 4F8A3C C7532E D9A441 7A9E7E 8C5A3C 3D6F6B'],
  ['ember', ['Ember', '余烬'], '33211C FAF3EE C2452D E8963A 8A3B52 D9B44A 6E7F80 4A6FA5'],
  ['heather', ['Heather', '石楠'], '2B2438 F4F1F8 6B4FA3 B5568A 4F7CAC D98E73 7C9885 C9A227'],
  ['slate', ['Slate', '石板'], '20262D F1F3F5 4A5A6A 8796A5 2E8B8B C98B2B A34A4A 6A7F3F'],
  ['lagoon', ['Lagoon', '泻湖'], '12343B E9F5F5 0F8B8D EC9A29 A8201A 5FA8D3 84A98C 6D597A'],
].map(([id, name, digits]) => {
  // The order must be that of the digits above, as they are paired by position: for 'harbour', dk2
  // gets 1B2A3A, lt2 EEF2F6 and accent1 2F6DB5. The slots dk1 and lt1 are not part of a variant.
  const names = ['dk2', 'lt2', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6']
  // Needs eight groups with single spaces between them, one for each name.
  const colors = (digits as string).split(' ')
  return {
    id: id as string,
    name: name as [string, string],
    colors: Object.fromEntries(names.map((key, index) => [key, colors[index]!])),
  }
})
