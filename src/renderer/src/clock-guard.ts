const EVENTS = [
  'keydown keyup beforeinput input change submit focusin focusout copy cut paste',
  'click dblclick auxclick contextmenu mousedown mouseup mouseover mouseout wheel',
  'pointerdown pointermove pointerup pointercancel pointerover pointerout',
  'dragstart dragenter dragover dragleave drop dragend',
].flatMap((names) => names.split(' '))

/**
 * Vue skips listeners that are newer than the event. After the computer's clock has been set back, all of them seem
 * newer, and Enter no longer sends. Until the clock has caught up, each event is therefore dated later than any
 * listener.
 */
export function installClockGuard() {
  let latest = 0
  function check(event: Event) {
    const now = Date.now()
    if (now < latest) Object.assign(event, { _vts: Infinity })
    else latest = now
  }
  for (const type of EVENTS) window.addEventListener(type, check, { capture: true, passive: true })
}
