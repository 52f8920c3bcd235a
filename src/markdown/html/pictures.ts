import { uprightPicture } from '@/graphics/pictures/view'
import { toDataUrl } from '@/ooxml'

/** Pictures that came as files, in the text itself: it has no place beside it where they could stay. */
export async function picturesToMarkdown(files: readonly Blob[]): Promise<string> {
  const addresses = files.map(async (file) => {
    const picture = await uprightPicture(file)
    return toDataUrl(new Uint8Array(await picture.arrayBuffer()), picture.type)
  })
  return (await Promise.all(addresses)).map((address) => `![](${address})`).join('\n\n')
}
