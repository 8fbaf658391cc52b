/** RFB 3.8 (RFC 6143) for one viewer of a page desktop: whole pictures as Tight JPEG, and the UTF-8 clipboard. */
import type { Duplex } from 'node:stream'
import { constants, deflateSync, inflateSync } from 'node:zlib'
import { DESKTOP_SIZE, type PageDesktop } from './page-desktop'

const VERSION = 'RFB 003.008\n'
const SECURITY_NONE = 1
const ENCODING_TIGHT = 7
const TIGHT_JPEG = 0x90
/** 32 bits a pixel, 24 of them true colour. */
const PIXEL_FORMAT = Buffer.from([32, 24, 0, 1, 0, 255, 0, 255, 0, 255, 16, 8, 0, 0, 0, 0])
const CLIENT = { pixelFormat: 0, encodings: 2, updateRequest: 3, key: 4, pointer: 5, cutText: 6 }
const CLIPBOARD = { text: 1, caps: 1 << 24, request: 1 << 25, notify: 1 << 27, provide: 1 << 28 }
/**
 * Bounds both the message as it arrives and the text after inflating.
 */
const CLIPBOARD_LIMIT = 1024 * 1024
const CLIPBOARD_WAIT_MS = 5000

/**
 * Buffer.from keeps the low eight bits of each number, so 1280 becomes 5 and 0, and negative
 * values come out in two's complement.
 */
const u16 = (value: number) => Buffer.from([value >> 8, value])
const u32 = (value: number) => Buffer.from([value >> 24, value >> 16, value >> 8, value])

/**
 * Chunks do not follow message borders, so surplus bytes wait in unread for the next call. Calls
 * must not overlap. The end of the line is thrown as an error, which is what ends the message
 * loop.
 */
function createReader(line: Duplex) {
  const chunks = line[Symbol.asyncIterator]() as AsyncIterator<Buffer>
  let unread = Buffer.alloc(0)
  return async (length: number) => {
    while (unread.length < length) {
      const chunk = await chunks.next()
      if (chunk.done) throw new Error('the viewer has gone')
      unread = Buffer.concat([unread, chunk.value])
    }
    const bytes = unread.subarray(0, length)
    unread = unread.subarray(length)
    return bytes
  }
}

/** Seven bits a byte, lowest first; the third byte has all eight. */
function compactLength(length: number) {
  if (length < 0x80) return [length]
  // A length of 50000 gives 0xd0, 0x86, 0x03: the low seven bits 0x50 and the next seven 0x06,
  // each with the continuation bit, then 3. Higher bits fall away in Buffer.from.
  return length < 0x4000 ? [length | 0x80, length >> 7] : [length | 0x80, (length >> 7) | 0x80, length >> 14]
}

const SIZE = Buffer.concat([u16(DESKTOP_SIZE.width), u16(DESKTOP_SIZE.height)])

function pictureMessage(jpeg: Buffer) {
  const oneRectangle = [u16(0), u16(1), u32(0), SIZE, u32(ENCODING_TIGHT)]
  return Buffer.concat([...oneRectangle, Buffer.from([TIGHT_JPEG, ...compactLength(jpeg.length)]), jpeg])
}

/** A negative length marks the extended form of the cut-text message. */
const clipboardMessage = (actions: number, payload: Buffer = Buffer.alloc(0)) =>
  Buffer.concat([Buffer.from([3, 0, 0, 0]), u32(-4 - payload.length), u32(actions | CLIPBOARD.text), payload])

/**
 * The length counts the closing zero byte: "a\nb" becomes five bytes after the line break is
 * widened.
 */
function packText(text: string) {
  const bytes = Buffer.from(`${text.replace(/\r?\n/g, '\r\n')}\0`)
  return deflateSync(Buffer.concat([u32(bytes.length), bytes]))
}

function unpackText(packed: Buffer) {
  // The sync flush accepts data whose compressed stream was not finished. Text beyond the limit
  // throws and so ends the connection.
  const bytes = inflateSync(packed, { finishFlush: constants.Z_SYNC_FLUSH, maxOutputLength: CLIPBOARD_LIMIT })
  // The text starts after the four length bytes and stops before the zero byte: a length of 5
  // reads bytes 4 to 7.
  return bytes.toString('utf8', 4, 3 + bytes.readUInt32BE()).replaceAll('\r\n', '\n')
}

/**
 * Serves one viewer until the connection ends or breaks the protocol, then releases the keys and buttons that it held.
 */
export async function serveRfb(line: Duplex, desktop: PageDesktop) {
  const read = createReader(line)
  // Kept apart from the desktop's own set, so that leaving releases just the keys this viewer
  // pressed.
  const heldKeys = new Set<number>()
  let pointer = { x: 0, y: 0, mask: 0 }
  let isPictureWanted = false
  let sentPicture: Buffer | undefined
  let provideText: ((text: string) => void) | undefined

  function sendPicture() {
    // Runs on a request as well as on a new picture, whichever comes later, and answers each
    // request at most once. Pictures that appear in between are skipped in favour of the latest.
    if (!isPictureWanted || !desktop.picture || desktop.picture === sentPicture) return
    isPictureWanted = false
    sentPicture = desktop.picture
    line.write(pictureMessage(sentPicture))
  }
  const sendClipboard = (text: string) => line.write(clipboardMessage(CLIPBOARD.provide, packText(text)))

  async function shakeHands() {
    // The steps have a fixed order: version, security type, result, then size, pixel format and
    // name. No password is asked here, since serveGateway has already checked the session.
    line.write(VERSION)
    await read(VERSION.length)
    line.write(Buffer.from([1, SECURITY_NONE]))
    await read(1)
    line.write(u32(0))
    await read(1)
    const name = Buffer.from('Workspace')
    line.write(Buffer.concat([SIZE, PIXEL_FORMAT, u32(name.length), name]))
    const { caps, request, notify, provide } = CLIPBOARD
    // The zero is the size of text the viewer may send unasked, so it announces its clipboard and
    // waits for a request.
    line.write(clipboardMessage(caps | request | notify | provide, u32(0)))
  }

  async function readCutText() {
    // Three bytes of padding come before the signed length.
    const length = (await read(7)).readInt32BE(3)
    if (Math.abs(length) > CLIPBOARD_LIMIT) throw new Error('the cut text is too long')
    const body = await read(Math.abs(length))
    if (length >= 0) return desktop.setClipboard(Promise.resolve(body.toString('latin1')))
    const flags = body.readUInt32BE()
    if (flags & CLIPBOARD.caps || !(flags & CLIPBOARD.text)) return
    if (flags & CLIPBOARD.provide) provideText?.(unpackText(body.subarray(4)))
    if (!(flags & CLIPBOARD.notify)) return
    // A newer announcement settles the older wait, which would otherwise hold up all queued input
    // until its timeout.
    provideText?.('')
    desktop.setClipboard(
      new Promise((resolve) => {
        provideText = resolve
        // If the viewer never delivers, an empty text lets the queue go on. Once the text has
        // come, this late call has no effect.
        setTimeout(resolve, CLIPBOARD_WAIT_MS, '').unref()
      }),
    )
    line.write(clipboardMessage(CLIPBOARD.request))
  }

  async function readMessage() {
    const [type] = await read(1)
    if (type === CLIENT.pixelFormat) {
      await read(19)
    } else if (type === CLIENT.encodings) {
      // A padding byte and a count come first, then four bytes for each encoding: two encodings
      // mean eight more bytes.
      await read(4 * (await read(3)).readUInt16BE(1))
    } else if (type === CLIENT.updateRequest) {
      const [isIncremental] = await read(9)
      // A full request must be answered even if the picture has not changed, so the last one sent
      // is forgotten.
      if (!isIncremental) sentPicture = undefined
      isPictureWanted = true
      sendPicture()
    } else if (type === CLIENT.key) {
      const body = await read(7)
      const [keysym, isDown] = [body.readUInt32BE(3), body[0] !== 0]
      heldKeys[isDown ? 'add' : 'delete'](keysym)
      desktop.key(keysym, isDown)
    } else if (type === CLIENT.pointer) {
      const body = await read(5)
      pointer = { mask: body.readUInt8(), x: body.readUInt16BE(1), y: body.readUInt16BE(3) }
      desktop.pointer(pointer.x, pointer.y, pointer.mask)
    } else if (type === CLIENT.cutText) {
      await readCutText()
    } else {
      throw new Error(`unknown message ${type}`)
    }
  }

  try {
    await shakeHands()
    // Subscribed after the handshake, so that no picture or clipboard message lands in the middle
    // of it.
    desktop.on('picture', sendPicture).on('clipboard', sendClipboard)
    for (;;) await readMessage()
  } catch (error) {
    if (!line.destroyed && !line.readableEnded) desktop.log(`[desktop] RFB failed: ${String(error)}`)
  } finally {
    desktop.off('picture', sendPicture).off('clipboard', sendClipboard)
    // The page may live on for other viewers, where a key or button left down would affect their
    // input.
    for (const keysym of heldKeys) desktop.key(keysym, false)
    if (pointer.mask) desktop.pointer(pointer.x, pointer.y, 0)
    line.destroy()
  }
}
