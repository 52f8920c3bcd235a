/**
 * Follows the pointer that moves a handle, by its way since the press, until it lifts or the returned function ends it.
 * A second finger means the picture and not the crop: `drop` takes back what the first has moved.
 */
export function followCropDrag(press: PointerEvent, follow: (x: number, y: number) => void, drop: () => void) {
  const move = ({ pointerId, clientX, clientY }: PointerEvent) => {
    if (pointerId === press.pointerId) follow(clientX - press.clientX, clientY - press.clientY)
  }
  const end = () => {
    removeEventListener('pointermove', move)
    removeEventListener('pointerup', end)
    removeEventListener('pointercancel', end)
    removeEventListener('pointerdown', meet, true)
  }
  const meet = () => {
    end()
    drop()
  }
  addEventListener('pointermove', move)
  addEventListener('pointerup', end)
  addEventListener('pointercancel', end)
  addEventListener('pointerdown', meet, true)
  return end
}
