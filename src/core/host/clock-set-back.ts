/** Those that more than one element listens to on their way. */
const EVENTS =
  'keydown keyup beforeinput input change compositionstart compositionupdate compositionend copy cut paste click dblclick ' +
  'auxclick contextmenu mousedown mousemove mouseup mouseover mouseout pointerdown pointermove pointerup pointercancel ' +
  'pointerover pointerout touchstart touchmove touchend touchcancel wheel focusin focusout submit dragstart drag ' +
  'dragenter dragover dragleave drop dragend'

/**
 * Vue lets no listener hear an event that seems older than it, by the device's clock. Once that is set back, as on a
 * computer that learns the time after its start, only the first on the way would hear anything: what people type would
 * stand on the page and never reach the document.
 */
export function hearEventsAfterClockIsSetBack(): void {
  let latest = 0
  function mark(event: Event) {
    const now = Date.now()
    if (now >= latest) latest = now
    else Object.assign(event, { _vts: Infinity })
  }
  for (const type of EVENTS.split(' ')) window.addEventListener(type, mark, { capture: true, passive: true })
}
