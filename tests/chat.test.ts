/** A conversation with a bot, with real keys and clicks, in one window and in two. */
import type { Locator, Page } from 'playwright-core'
import { describe, expect, it, vi } from 'vitest'
import { button, composer, finished, replies, send } from './support/locators'
import { control, openWorkspace, server } from './support/world'

/**
 * The height is fixed, and the tests that scroll rely on it: the points they probe and the places
 * they put the pointer lie within these 800 pixels.
 */
const open = (path = '/bot/mira', width = 1280) => openWorkspace({ path, viewport: { width, height: 800 } })

/** Opens another window of the same user, on the same chat. */
async function openBeside(page: Page) {
  const other = await page.context().newPage()
  await other.goto(page.url())
  return other
}

/**
 * Returns a locator rather than texts, so that callers can also count, hover and measure the
 * messages.
 */
const prompts = (page: Page) => page.locator('[data-role=user] [data-slot=user-bubble]')
const alert = (page: Page) => page.getByRole('alert')

/**
 * Used to wait until a growing reply has reached a known passage. The text may occur more than
 * once, hence first().
 */
const says = (page: Page, text: string) => replies(page).getByText(text).first().waitFor()

/**
 * Takes the text of all messages of both sides in a single evaluation, so a reply that is still
 * growing can't change between two of them.
 */
const transcript = (page: Page) =>
  page.locator('[data-message-id]').evaluateAll((messages) => messages.map((each) => each.textContent))

it('begins a chat, names it, and finds it again after a reload', async () => {
  const page = await open()
  await send(page, 'plain')
  await finished(page)
  expect(await prompts(page).allTextContents()).toEqual(['plain'])
  await expect.poll(() => replies(page).textContent()).toContain('Leave the price for the end.')
  await page.getByRole('tab', { name: 'Before the call with Wismar' }).waitFor()
  await expect.poll(() => page.title()).toContain('· Before the call with Wismar')

  // The focus has stayed in the composer.
  await page.keyboard.type('Thank you')
  await page.keyboard.press('Enter')
  // The second reply has to exist before its end is awaited, since the first one is finished
  // already.
  await expect.poll(() => replies(page).count()).toBe(2)
  await finished(page)
  const said = await transcript(page)
  await page.reload()
  await expect.poll(() => transcript(page)).toEqual(said)
})

it('stops a reply, and gives back a message that was stopped before the reply began', async () => {
  const page = await open()
  await send(page, 'long 60000 20')
  await says(page, 'In short')
  // Enter in an empty composer doesn't stop the reply. With a text in it, the button adds that to the queue instead.
  await send(page, '')
  await composer(page).fill('And another thing')
  await button(page, 'Add to up next').waitFor()
  // With the composer empty again, the button goes back from queueing to stopping.
  await composer(page).fill('')
  await button(page, 'Stop generating response').click()
  await finished(page)
  expect(await alert(page).count()).toBe(0)
  // Until the server has ended the run, the next message would be queued.
  await button(page, 'Stop generating response').waitFor({ state: 'hidden' })

  await send(page, 'silence')
  await button(page, 'Stop generating response').click()
  // Read without polling: the text has to be back as soon as the click is done.
  expect(await composer(page).inputValue()).toBe('silence')
  await expect.poll(() => prompts(page).allTextContents()).toEqual(['long 60000 20'])
})

it('answers again, and answers what was changed', async () => {
  const page = await open()
  await send(page, 'First try')
  await finished(page)
  await button(page, 'Try again').click()
  await finished(page)
  // One question and one reply: the new answer takes the place of the old one instead of following
  // it.
  expect(await transcript(page)).toHaveLength(2)

  // The pointer is put on the message first, because its actions belong to the hovered message.
  await prompts(page).hover()
  await button(page, 'Edit').click()
  const editor = page.getByRole('textbox', { name: 'Edit' })
  await editor.fill('fail early')
  await page.keyboard.press('Control+Enter')
  // The changed message is refused, and the editor must stay open with its text so that it can be
  // corrected there.
  await alert(page).waitFor()
  expect(await editor.inputValue()).toBe('fail early')
  await editor.fill('Second try')
  await page.keyboard.press('Control+Enter')
  // Neither the original 'First try' nor the refused 'fail early' may be left in the chat.
  await expect.poll(() => prompts(page).allTextContents()).toEqual(['Second try'])
  // textContent() throws when its locator matches several elements, so this also demands that the
  // earlier reply is gone.
  await expect.poll(() => replies(page).textContent()).toContain('Second try')
  await finished(page)
  await page.reload()
  await expect.poll(() => prompts(page).allTextContents()).toEqual(['Second try'])
})

it('asks before a bot does something, and tells it why not', async () => {
  const page = await open()
  await send(page, 'approvals')
  const pending = page.getByRole('group', { name: 'Pending items' })
  await pending.getByText('git push origin v4.2.1').waitFor()
  // Only the beginning of the label is matched, because more text may follow it.
  await pending.getByRole('button', { name: /^Allow once/ }).click()
  await pending.getByText('#harbour-masters').waitFor()
  // The first click on Reject asks for a reason, and the one after the reason has been filled in
  // sends it.
  await button(page, 'Reject').click()
  await page.getByRole('textbox', { name: 'Reason for rejection' }).fill('Not before noon')
  await button(page, 'Reject').click()
  await expect.poll(() => pending.count()).toBe(0)
  await says(page, 'what you declined is untouched')
})

it('asks in place of the composer, and gives that back on demand', async () => {
  const page = await open()
  await send(page, 'question')
  await page.getByRole('radio', { name: 'Other' }).click()
  // Nothing focuses the text field here, so choosing 'Other' must have moved the focus into it.
  await page.keyboard.type('Sunday')
  expect(await page.getByRole('textbox', { name: 'When should it arrive?' }).inputValue()).toBe('Sunday')
  await page.getByRole('radio', { name: 'Friday, 16:00' }).click()
  expect(await composer(page).isVisible()).toBe(false)
  // One question has an answer by now, but the others are still open, so nothing can be submitted
  // yet.
  expect(await button(page, 'Submit').isDisabled()).toBe(true)
  await page.getByRole('checkbox', { name: 'Incidents' }).click()
  const wish = page.getByRole('textbox', { name: /Is there a report/ })
  // The Enter that is pressed during the composition must not submit the form. Only the one on the
  // next line may.
  await compose(wish, 'はる', '春')
  await page.keyboard.press('Enter')
  await says(page, "I'll set it up like this")
  expect(await replies(page).textContent()).toContain('春')
  await finished(page)

  await send(page, 'question short')
  await button(page, 'Cancel').click()
  // Typing can go on at once after the question is cancelled, because the composer has the focus
  // again.
  await expect.poll(() => composer(page).evaluate((field) => field === document.activeElement)).toBe(true)
  await says(page, 'Then it keeps its name.')
})

/** Types a word through an input method, and presses Enter while it is still being composed. */
async function compose(field: Locator, typed: string, chosen: string) {
  const page = field.page()
  await field.focus()
  // Playwright's keyboard can't compose text, so this goes through the DevTools protocol, which
  // ties the helper to Chromium.
  const input = await page.context().newCDPSession(page)
  // Puts the word into the field as an unfinished composition with the caret behind it, at 2 for
  // the two characters of 'はる'.
  await input.send('Input.imeSetComposition', {
    text: typed,
    selectionStart: typed.length,
    selectionEnd: typed.length,
  })
  await page.keyboard.press('Enter')
  // Ends the composition by putting the chosen word in place of the typed one.
  await input.send('Input.insertText', { text: chosen })
}

describe('what was typed', () => {
  it('is not sent while a word is being composed', async () => {
    const page = await open()
    await compose(composer(page), 'こうほう', '港')
    // The Enter during the composition must not have sent anything. The one below sends the chosen
    // word alone.
    expect(await prompts(page).count()).toBe(0)
    await page.keyboard.press('Enter')
    await expect.poll(() => prompts(page).allTextContents()).toEqual(['港'])
  })

  it('comes back before newer text when it could not be sent', async () => {
    const page = await open()
    await send(page, 'Hello')
    await finished(page)
    // Sockets opened from now on hang until 'release'. This has to come before 'drop', so that the
    // message is sent with no connection and its refusal comes after the newer text is there.
    await control('fail', { call: 'SOCKET *', delay: 'release' })
    await control('drop')
    await send(page, 'refuse')
    await composer(page).fill('and something newer')
    await control('release')
    await alert(page).waitFor()
    // The older text goes in front with a blank line between, and the refused message leaves the
    // transcript.
    expect(await composer(page).inputValue()).toBe('refuse\n\nand something newer')
    expect(await prompts(page).allTextContents()).toEqual(['Hello'])
    await button(page, 'Dismiss').click()
    expect(await alert(page).count()).toBe(0)
  })

  it('stays with its tab, also over a reload', async () => {
    const page = await open()
    await composer(page).fill('Half a thought')
    // Another chat is opened in the same window, yet the text must still be in the composer, so it
    // isn't tied to the chat that was shown when it was typed.
    await page.getByText('What others charge small harbours').click()
    await replies(page).first().waitFor()
    await page.reload()
    await replies(page).first().waitFor()
    await expect.poll(() => composer(page).inputValue()).toBe('Half a thought')
  })
})

describe('a long chat', () => {
  // Other parts of the page scroll too, so the view is recognised by the chat turns inside it.
  const view = (page: Page) => page.locator('[data-slot=scroll-area-viewport]:has([data-chat-turn])')
  // Gives 0 at the very end: with a content of 5000, a view of 700 and a scroll position of 4300,
  // nothing is left. Rounding takes care of fractional scroll positions.
  const distanceToEnd = (page: Page) =>
    view(page).evaluate((each) => Math.round(each.scrollHeight - each.clientHeight - each.scrollTop))
  const topOf = (message: Locator) => message.evaluate((each) => Math.round(each.getBoundingClientRect().top))

  // Without a width, undefined is passed on and the default of open() applies.
  async function openLongChat(width?: number) {
    const page = await open('/bot/atlas', width)
    await page.getByText('Move the harbour API, address by address').click()
    await replies(page).first().waitFor()
    return page
  }

  it('opens at its end, and grows at its beginning without moving what is read', async () => {
    const page = await openLongChat()
    await expect.poll(() => distanceToEnd(page)).toBe(0)
    const turns = page.locator('[data-chat-turn]')
    const count = await turns.count()

    // The wheel scrolls whatever lies under the pointer, so that has to be over the transcript
    // first.
    await page.mouse.move(800, 400)
    await page.mouse.wheel(0, -100)
    await button(page, 'Scroll to latest message').waitFor()
    // Holds the older messages back until the view has reached the top, so that the place of the
    // oldest message can be measured before anything is put above it.
    await control('fail', { call: 'GET /api/tavro/bots/*/messages', delay: 'release' })
    // Scroll in steps, since the height of what was never in view is only an estimate.
    const scrollTop = () => view(page).evaluate((each) => each.scrollTop)
    while ((await scrollTop()) > 0) await page.mouse.wheel(0, -200)
    // A handle stays with this very element. A locator with first() would mean a different message
    // as soon as older ones are put in front.
    const oldest = (await page.locator('[data-message-id]').first().elementHandle())!
    const placeOfOldest = () => oldest.evaluate((each) => each.getBoundingClientRect().top)
    const place = await placeOfOldest()
    await control('release')

    await expect.poll(() => turns.count()).toBeGreaterThan(count)
    // The position was 0, so it must have grown by the height of what was added above. That is
    // what keeps the message in its place.
    expect(await scrollTop()).toBeGreaterThan(500)
    expect(Math.abs((await placeOfOldest()) - place)).toBeLessThan(4)
  })

  /** Turns the wheel by one notch, and tells how far a line in view has moved. */
  async function moveOfNotch(page: Page) {
    // Measuring has to be set up before the wheel turns. Thirty points from y = 200 to y = 635 are
    // probed for a line that can be followed.
    const read = await page.evaluateHandle(() => {
      const heights = Array.from({ length: 30 }, (_, index) => 200 + index * 15)
      // Code, formulas and diagrams stay in their place, but as new elements, when they get their final look.
      const line = heights
        .map((y) => document.elementFromPoint(600, y)!)
        .filter((each) => !each.closest('pre, .md-math-source'))
        .find((each) => each.closest('.markdown > *, [data-slot=user-bubble]'))!
      const top = () => line.getBoundingClientRect().top
      const before = top()
      // What comes into view may get its height a frame after the scroll.
      let framesLeft = 3
      const move = new Promise<number>((resolve) => {
        const look = () => {
          // Counting starts once the line has moved by more than a pixel, and the result is read
          // at the third look that finds it moved. If nothing ever moves, the promise stays open
          // and the test times out.
          if (Math.abs(top() - before) > 1) framesLeft--
          if (framesLeft > 0) requestAnimationFrame(look)
          else resolve(top() - before)
        }
        look()
      })
      // The promise is wrapped in an object, because a bare one would be awaited by
      // evaluateHandle, before the wheel has been turned.
      return { move }
    })
    // Scrolling up by 100 moves the content down by 100, so callers expect a positive result.
    await page.mouse.wheel(0, -100)
    return read.evaluate(({ move }) => move)
  }

  it('moves what is read as far as the wheel, also where nothing has been in view before', async () => {
    const page = await openLongChat(900)
    await page.mouse.move(600, 300)
    // Sixty notches cover about 6000 pixels, far beyond what was in view at first. Each notch is
    // checked by itself, so that jumps in opposite directions can't cancel out.
    for (let notch = 0; notch < 60; notch++) expect(Math.abs((await moveOfNotch(page)) - 100)).toBeLessThan(3)
  })

  it('moves long replies as far as the wheel, also on a computer that is never idle', async () => {
    await control('pace', { factor: 0 })
    const page = await open('/bot/mira', 900)
    for (let index = 0; index < 30; index++) {
      // The messages with index 11 to 14 ask for the long replies, and short ones lie before and
      // after them.
      await send(page, index > 10 && index < 15 ? 'markdown' : 'Short')
      await expect.poll(() => replies(page).count()).toBe(index + 1)
      await finished(page)
    }
    // The replacement never runs its callback, so work left to idle time is never done. Init
    // scripts apply to new documents only, hence the reload after it.
    await page.addInitScript(() => (window.requestIdleCallback = () => 0))
    await page.reload()
    await replies(page).last().hover()
    const long = prompts(page).getByText('markdown')
    // The long replies are not in the document until the view comes near them, so scrolling goes
    // on until one of their prompts exists.
    while ((await long.count()) === 0) await page.mouse.wheel(0, -100)
    // The last notches are still on their way.
    await page.waitForTimeout(300)
    await page.mouse.move(600, 300)
    for (let notch = 0; notch < 80; notch++) expect(Math.abs((await moveOfNotch(page)) - 100)).toBeLessThan(3)
  })

  it('is where it was left, after a look at another bot and a reply that is opened from there', async () => {
    const page = await openLongChat()
    await expect.poll(() => distanceToEnd(page)).toBe(0)
    await page.mouse.move(800, 400)
    await page.mouse.wheel(0, -700)
    // The place is remembered once the view rests.
    await page.waitForTimeout(500)
    // The distance is measured from the end, which doesn't depend on how much has been loaded
    // above.
    const left = await distanceToEnd(page)
    expect(left).toBeGreaterThan(600)
    await button(page, /^Switch bot: Atlas/).click()
    await page.getByRole('menuitem', { name: /^Mira/ }).click()
    await button(page, /^Switch bot: Mira/).waitFor()
    // Opens a chat of Atlas while Mira is shown, so the page changes the bot and the chat in one
    // step. The first chat is then chosen again.
    await button(page, /^Berth allocation test fails on Mondays, Atlas/).click()
    await page.getByRole('tab', { name: /^Berth allocation/, selected: true }).waitFor()
    await page.getByText('Move the harbour API, address by address').click()
    await expect.poll(async () => Math.abs((await distanceToEnd(page)) - left)).toBeLessThan(30)
  })

  it('stays at what the browser finds in it', async () => {
    const page = await openLongChat()
    await expect.poll(() => distanceToEnd(page)).toBe(0)
    // Older messages arrive above it.
    const found = (await prompts(page).first().elementHandle())!
    const topOfFound = () => found.evaluate((each) => each.getBoundingClientRect().top)
    // No test can type into the browser's search, which has the focus meanwhile.
    await page.keyboard.press('Control+f')
    await page.waitForTimeout(600)
    await found.evaluate((each) => {
      // Makes the page believe that the focus is elsewhere, as it is during a search, and then
      // scrolls to the message as the browser would.
      document.hasFocus = () => false
      each.scrollIntoView({ block: 'center' })
    })
    await button(page, 'Scroll to latest message').waitFor()
    const top = await topOfFound()
    // Leaves time for a wrong jump back to the end, which a single look right after the scroll
    // could miss.
    await page.waitForTimeout(300)
    expect(Math.abs((await topOfFound()) - top)).toBeLessThan(30)
  })

  it('follows a reply until somebody scrolls up, and leaves them alone then', async () => {
    const page = await open()
    await send(page, 'long 200000 60')
    await says(page, 'The estimate')
    // A new message rests near the top, and its reply grows below it.
    const prompt = prompts(page).first()
    const parkedAt = await topOf(prompt)
    await says(page, 'It reads what this query gives')
    // The reply has grown in the meantime, but the prompt must not have moved by a single pixel.
    expect(await topOf(prompt)).toBe(parkedAt)

    await button(page, 'Scroll to latest message').click()
    await expect.poll(() => prompt.isVisible().then(() => distanceToEnd(page))).toBe(0)
    await says(page, 'What is left to do')
    // The reply is still growing, so the view may lag behind the end a little.
    await expect.poll(() => distanceToEnd(page)).toBeLessThan(30)

    // The wheel scrolls the transcript wherever the pointer is, also over the composer.
    await composer(page).hover()
    await page.mouse.wheel(0, -100)
    await button(page, 'Scroll to latest message').waitFor()
    const read = replies(page).getByText('What is left to do').first()
    const top = await topOf(read)
    const height = () => view(page).evaluate((each) => each.scrollHeight)
    const before = await height()
    // At least 300 more pixels have to arrive below before the comparison, otherwise an unmoved
    // line would prove nothing.
    await expect.poll(height).toBeGreaterThan(before + 300)
    expect(await topOf(read)).toBe(top)
  })
})

describe('with two windows on one chat', () => {
  /** Either window may still be catching up, so both are read anew each time. */
  const agree = (one: Page, other: Page) =>
    vi.waitFor(async () => expect(await transcript(one)).toEqual(await transcript(other)), 30_000)

  it('shows the same words in both while they arrive, and after one was loaded anew', async () => {
    const page = await open()
    await send(page, 'long 3000 1')
    await says(page, 'In short')
    const other = await openBeside(page)
    await says(other, 'In short')
    await page.reload()
    await says(page, 'In short')
    // The pace is changed only now, because the reply must still be arriving when the second
    // window opens and when the first is loaded anew.
    await control('pace', { factor: 0 })
    await Promise.all([finished(page), finished(other)])
    await agree(page, other)
  })

  it('ends with the same words when the server restarts in the middle', async () => {
    const page = await open()
    await send(page, 'long 150000 50')
    await says(page, 'The estimate')
    const other = await openBeside(page)
    await says(other, 'The estimate')
    // Both windows have shown a part of the reply by now, so each has to join what it has with
    // what comes after the restart.
    await control('restart')
    await Promise.all([finished(page), finished(other)])
    await agree(page, other)
    await send(other, 'Are you there?')
    // This window did not send the message, so it must have learned of it through its new
    // connection.
    await expect.poll(() => prompts(page).count()).toBe(2)
    await Promise.all([finished(page), finished(other)])
    await agree(page, other)
  })
})

describe('addresses', () => {
  it('choose a bot by its name, and say when it is not there or can not be asked for', async () => {
    // The first request fails, which brings up Retry. The second one gets through and finds that
    // there is no such bot, so the two cases are told apart.
    await control('fail', { call: 'GET /api/tavro/bots/nobody', status: 503 })
    const page = await open('/bot/nobody')
    await button(page, 'Retry').click()
    await page.getByText('Bot not found').waitFor()
    expect(new URL(page.url()).pathname).toBe('/bot/nobody')
    await page.goto(`${server.url}/`)
    await page.waitForURL('**/bot/mira')
    await composer(page).waitFor()
  })

  it('lead to the session of a notification', async () => {
    const page = await open('/bot/atlas')
    await page.getByText('Move the harbour API, address by address').click()
    await replies(page).first().waitFor()
    // A notification's address names the bot by its id, which the page replaces by its name.
    const [botId, sessionId] = await page.evaluate(() =>
      ['chat-bot-id', 'chat-session-id'].map((key) => sessionStorage.getItem(key)),
    )
    // The ids come from the storage of the first window. The address must end up with the bot's
    // name and without session and notice, while the parameter that has nothing to do with them
    // stays.
    const elsewhere = await open(`/bot/${botId}?session=${sessionId}&notice=1&kept=yes`)
    await replies(elsewhere).first().waitFor()
    await elsewhere.waitForURL('**/bot/atlas?kept=yes')
  })

  it('lead to the session of another bot before its chats are listed, so that what is typed at once goes there', async () => {
    const page = await open()
    // The lists of chats are held back before the click, so the text is typed and sent while the
    // page knows the session only from the entry that was clicked.
    await control('fail', { call: 'GET /api/tavro/bots/*/sessions', delay: 'release', times: 9 })
    await page.getByTitle('Berth allocation test fails on Mondays').click()
    await page.getByRole('button', { name: /^Switch bot.*Atlas/ }).waitFor()
    await composer(page).waitFor()
    await page.keyboard.type('Yes, both')
    await page.keyboard.press('Enter')
    await control('release')
    await says(page, 'Yes, both')
    // The session had messages before, so more than one prompt shows that the text went there and
    // not into a new chat.
    expect(await prompts(page).count()).toBeGreaterThan(1)
  })
})
