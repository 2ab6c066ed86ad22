/*
 * Checks the chat in a real browser over a made-up program: where rows stand while history loads,
 * how bubbles are sized and folded, and what the composer does with keys, pastes and refusals.
 * `open` sets up a page and hands out locators, and the helpers below it wait some frames before a
 * position is trusted. Tests steer the program from inside the page through `program.chat`, to add
 * messages, hold back an answer or refuse a command. In a made-up history m0 is the oldest
 * message, and the highest number the newest.
 */
import type { Locator, Page } from 'playwright-core'
import { describe, expect, it, onTestFinished } from 'vitest'
import type { ChatMessageView } from '../../bridge/chat/index.ts'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { fakeHistory, fakeMessage } from '../testing/fake-chat.ts'
import { keyboardOf } from '../testing/keyboard.ts'
import { openChat } from '../testing/open-chat.ts'
import { ACCOUNT } from '../testing/open-page.ts'

const browser = browserForTests()

/** Whatever the test does there, the console must stay silent. */
async function open(messages: readonly ChatMessageView[], { loaded = 30, height = 832 } = {}) {
  const complaints: string[] = []
  const page = await browser.open(
    'usual',
    { account: ACCOUNT, viewport: { width: 1280, height } },
    (line) => complaints.push(line),
  )
  // Registered before the chat is opened, so the page is closed even if that fails. The complaints
  // are compared at the very end, which covers the whole test.
  onTestFinished(async () => {
    await page.close()
    expect(complaints).toEqual([])
  })
  await openChat(page, messages, loaded)
  return {
    page,
    viewport: page.getByRole('region', { name: '消息' }),
    input: page.getByRole('textbox', { name: '输入消息' }),
    // A locator looks for its element only when used, so it may be made for a message that has yet
    // to arrive.
    bubble: (id: string) => page.locator(`[data-message-id="${id}"] .bubble`),
  }
}

/** Until the engine has laid out what came into sight, and has told the page of it. */
const frames = (page: Page) =>
  page.evaluate(async () => {
    // One frame isn't enough: the page hears of a new size after layout, and may change the layout
    // again in answer.
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  })

async function boxOf(locator: Locator) {
  await frames(locator.page())
  // `toJSON` makes a plain object of the rectangle, which can pass from the page to the test.
  return locator.evaluate((element): DOMRect => element.getBoundingClientRect().toJSON())
}

/**
 * Offsets count back from the newest message: 0 is the end, and older rows lie at negative values.
 * The engine stops at the edge, so -1e6 means the oldest loaded row.
 */
async function scrollTo(viewport: Locator, top: number): Promise<void> {
  await viewport.evaluate((element, top) => element.scrollTo({ top }), top)
  await frames(viewport.page())
}

/**
 * The whole element has to be inside; one that is cut off at either edge doesn't count, while
 * touching the edge does.
 */
const isInSight = async (locator: Locator, viewport: Locator): Promise<boolean> => {
  const [inner, outer] = [await boxOf(locator), await boxOf(viewport)]
  return inner.top >= outer.top && inner.bottom <= outer.bottom
}

/**
 * Adds a message as if it had just come in, past the composer, and returns once the layout has
 * settled.
 */
async function receive(page: Page, id: string, text = 'news'): Promise<void> {
  const message = fakeMessage({ id, text })
  await page.evaluate((message) => program.chat.thread().add(message), message)
  await frames(page)
}

const lines = (count: number) => Array.from({ length: count }, (_, i) => `line ${i}`).join('\n')

describe('scrolling', () => {
  it.each([832, 2400])(
    'keeps the reading place as pages come in above, %i high',
    async (height) => {
      // Makes m1, m30, m59 and so on four lines high, so that rows differ and a guess at their
      // height would shift the reader.
      const history = fakeHistory(180).map((message, index) =>
        index % 29 === 1 ? fakeMessage({ ...message, text: lines(4) }) : message,
      )
      // With 60 of 180 loaded, m120 is the oldest. Four pages of 30 then lead to m0.
      const { page, viewport, bubble } = await open(history, { loaded: 60, height })

      for (const oldest of [120, 90, 60, 30]) {
        // Holds the next page back until the test lets it go, to measure the row before anything
        // comes in above it. The function is wrapped in an object and kept in the page, since it
        // can't be passed out to the test.
        const held = await page.evaluateHandle(() => {
          const { promise, resolve } = Promise.withResolvers<undefined>()
          program.chat.thread().refuse = () => promise
          return { resolve }
        })
        // Rows that come into sight take their true height, which moves the start further away.
        for (let step = 0; step < 3; step++) await scrollTo(viewport, -1e6)
        const before = await boxOf(bubble(`m${oldest}`))
        expect(await isInSight(bubble(`m${oldest}`), viewport)).toBe(true)

        // Resolving with undefined means no refusal, so the held request goes through.
        await held.evaluate(({ resolve }) => resolve(undefined))
        await bubble(`m${oldest - 30}`).waitFor({ state: 'attached' })
        // Compared exactly: even one pixel would be a visible jump.
        expect((await boxOf(bubble(`m${oldest}`))).top).toBe(before.top)
      }
      // One command for each of the four pages, so no page was asked for twice.
      expect(await page.evaluate(() => program.chat.thread().commands.length)).toBe(4)
    },
  )

  it('goes on loading for a reader who holds the view at the start', async () => {
    const { viewport, bubble } = await open(fakeHistory(150))
    // Scrolls to the start again in every frame, so the view never comes to rest. Loading that
    // waited for the reader to leave the start and return would get stuck here.
    await viewport.evaluate((element) => {
      const hold = () => {
        element.scrollBy(0, -1e6)
        requestAnimationFrame(hold)
      }
      hold()
    })
    await bubble('m0').waitFor({ state: 'attached' })
  })

  it('reaches older history although the first page is too short to scroll', async () => {
    // The first 30 messages don't fill a view 3000 pixels high, so there is nothing to scroll, and
    // loading can't depend on a scroll event.
    const { page, bubble } = await open(fakeHistory(200), { height: 3000 })
    await bubble('m110').waitFor({ state: 'attached' })
    await frames(page)
    // 90 of the 200 messages are there: the first page and two more. Loading must stop once the
    // view is full, and not run through the whole history.
    expect(await page.locator('.message').count()).toBe(90)
  })

  it('follows new messages at the end, leaves a reader alone, and shows what they send', async () => {
    const { page, viewport, input, bubble } = await open(fakeHistory(300), { loaded: 300 })
    // One pixel off still counts as being at the end.
    await scrollTo(viewport, -1)
    await receive(page, 'first', lines(3))
    expect(await isInSight(bubble('first'), viewport)).toBe(true)

    // Now the reader is 400 pixels up, and three new lines below must leave m285 where it is.
    await scrollTo(viewport, -400)
    const before = await boxOf(bubble('m285'))
    await receive(page, 'second', lines(3))
    expect((await boxOf(bubble('m285'))).top).toBe(before.top)

    // Far from the end, the user's own message still brings the view down to it, unlike a received
    // one.
    await scrollTo(viewport, -8000)
    await input.fill('my answer')
    await input.press('Enter')
    const answer = page.locator('.bubble', { hasText: 'my answer' })
    await answer.waitFor({ state: 'attached' })
    expect(await isInSight(answer, viewport)).toBe(true)
  })

  it('keeps the newest message above a composer that grows to five lines', async () => {
    const { viewport, input, bubble } = await open(fakeHistory(30))
    await input.fill(lines(9))
    // Nine lines are put in, but the field stops at five of 20 pixels each.
    expect((await boxOf(input)).height).toBe(100)
    expect(await isInSight(bubble('m29'), viewport)).toBe(true)
  })
})

it('calls a day by its name once the next one has begun', async () => {
  const complaints: string[] = []
  const page = await browser.open('usual', { account: ACCOUNT }, (line) => complaints.push(line))
  onTestFinished(() => page.close())
  const timestamp = new Date(2026, 2, 1, 23, 58).getTime()
  // The clock has to be in place before the chat is opened, or the page would start with the real
  // day. Five minutes after 23:58 it is 00:03, and the same message belongs to yesterday.
  await page.clock.install({ time: timestamp })
  await openChat(page, [fakeMessage({ text: 'good night', timestamp })])
  const day = page.locator('.message-day')
  expect(await day.textContent()).toBe('今天')
  await page.clock.fastForward('05:00')
  // Polled, because the label changes with a later redraw and not with the clock itself.
  await expect.poll(() => day.textContent()).toBe('昨天')
})

describe('bubbles', () => {
  it('are as wide as their text, with the time on its last line where that has room', async () => {
    const texts = { short: '好的', full: '好'.repeat(28), long: '好'.repeat(30) }
    const { bubble } = await open(
      Object.entries(texts).map(([id, text]) => fakeMessage({ id, text })),
    )
    const boxes = []
    for (const id of Object.keys(texts)) {
      const box = await boxOf(bubble(id))
      const meta = await boxOf(bubble(id).locator('.bubble-meta'))
      // The time keeps 12 pixels from the right edge and 8 from the bottom, whatever the length of
      // the text.
      expect([box.right - meta.right, box.bottom - meta.bottom]).toEqual([12, 8])
      boxes.push([box.width < 100 ? 'narrow' : box.width, box.height])
    }
    // A height of 36 is one line of 20 with 8 above and below, and 56 is two lines. The longest
    // text wraps, yet the time adds no third line. The width of the short one isn't compared
    // exactly, only as being below 100.
    expect(boxes).toEqual([
      ['narrow', 36],
      [424, 56],
      [424, 56],
    ])
  })

  it('fold beyond thirty lines, and the reader stays in place either way', async () => {
    const { page, viewport, bubble } = await open([
      fakeMessage({ id: 'whole', text: lines(30) }),
      fakeMessage({ id: 'long', text: lines(60) }),
      ...fakeHistory(3),
    ])
    // Thirty lines are still shown whole, so there is nothing to unfold.
    expect(await bubble('whole').getByRole('button').count()).toBe(0)
    await scrollTo(viewport, -50)
    const folded = await boxOf(bubble('long'))

    await page.getByRole('button', { name: '展开' }).click()
    const expanded = await boxOf(bubble('long'))
    // Folded, 30 of the 60 lines show. Unfolding adds the other 30 at 20 pixels each, all below
    // the top edge, which stays put.
    expect([expanded.top, expanded.height]).toEqual([folded.top, folded.height + 30 * 20])

    const collapse = page.getByRole('button', { name: '收起' })
    await collapse.scrollIntoViewIfNeeded()
    const pressed = await boxOf(collapse)
    await collapse.click()
    // On folding, it is the button that stays in place and not the top of the bubble, as the
    // reader has just pressed it at the far end of the text.
    expect((await boxOf(page.getByRole('button', { name: '展开' }))).top).toBe(pressed.top)
  })

  it('reach the engine in pieces, however long a stranger makes them', async () => {
    // 200,000 characters that switch between left-to-right and right-to-left at every step, which
    // is hard work for text layout.
    const text = 'aא'.repeat(100_000)
    const { page, bubble } = await open([fakeMessage({ id: 'huge', text })])
    const pieces = () =>
      bubble('huge')
        .locator('.folded-text')
        .evaluate(({ childNodes }) => Array.from(childNodes, (node) => node.textContent ?? ''))
    // Folded, a single piece of 6000 characters reaches the page, and the rest isn't in the
    // document at all.
    expect((await pieces()).map(({ length }) => length)).toEqual([6000])

    await page.getByRole('button', { name: '展开' }).click()
    const whole = await pieces()
    // Unfolded, the text is split into 20 text nodes, which joined must give it back without a
    // loss.
    expect([whole.length, whole.join('') === text]).toEqual([20, true])
  })

  it('are neither touched nor measured while the user types', async () => {
    const { page, viewport, input } = await open([
      ...fakeHistory(299),
      fakeMessage({ text: lines(60) }),
    ])
    // The list of touches stays in the page and goes on filling while the test types; only its
    // handle comes out. Changes are caught by the observer, and measuring by the getters below.
    const watch = await viewport.evaluateHandle((element) => {
      const touches: string[] = []
      const everything = { subtree: true, childList: true, attributes: true, characterData: true }
      new MutationObserver(([{ type }]) => touches.push(type)).observe(element, everything)
      for (const inner of element.querySelectorAll('.bubble, .bubble *')) {
        // A property on the element itself hides the one it inherits, so each read of
        // `scrollHeight` leaves a trace.
        Object.defineProperty(inner, 'scrollHeight', { get: () => touches.push('measured') })
      }
      return touches
    })

    await input.pressSequentially('hello')
    // Waits until the typed text has reached the thread's state. An empty list would prove little
    // if the page had yet to react.
    await page.waitForFunction(() => program.chat.thread().query.get().composer.text === 'hello')
    await frames(page)
    expect(await watch.jsonValue()).toEqual([])
  })
})

describe('the composer', () => {
  it('keeps the caret in the middle of a text, and breaks lines with Shift', async () => {
    const { page, input } = await open(fakeHistory(3))
    await input.pressSequentially('ad')
    await input.press('ArrowLeft')
    // The caret stands between "a" and "d". The frames after each key let the page redraw the
    // field, which is when a caret could jump to the end.
    for (const key of ['b', 'Shift+Enter', 'c']) {
      await input.press(key)
      await frames(page)
    }
    await page.getByRole('button', { name: '发送', exact: true }).click()

    // The pattern has no end mark, because the bubble's text goes on with the time.
    await page.locator('.bubble', { hasText: /^ab\ncd/ }).waitFor()
    expect([await input.inputValue(), await keyboardOf(page).focused()]).toEqual(['', '输入消息'])
  })

  it('acts on no press that has cut off letters before they became a word', async () => {
    const { page, input } = await open(fakeHistory(3))
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    await input.fill('ni hao')
    for (const name of ['发送', '表情']) {
      await page.evaluate(() => {
        const field = document.querySelector('.composer textarea')
        const end = () =>
          field?.dispatchEvent(new CompositionEvent('compositionend', { bubbles: true }))
        // Ends the composition at the start of the press, before the button hears of it. Capturing
        // on the window comes first, and `once` limits it to a single press.
        addEventListener('pointerdown', end, { capture: true, once: true }) // as the engine does it
      })
      await button(name).click()
    }

    await frames(page)
    // Neither press may act: the text is still unsent, and no dialog has opened.
    expect([await input.inputValue(), await page.getByRole('dialog').count()]).toEqual([
      'ni hao',
      0,
    ])
    // This press ends no composition, so it sends as usual.
    await button('发送').click()
    await page.locator('.bubble', { hasText: /^ni hao/ }).waitFor()
  })

  it('takes a pasted log of many lines without holding up the user', async () => {
    const { page, input } = await open(fakeHistory(3))
    // 20,000 lines with Windows line ends, which the composer must turn into plain ones: the text
    // expected below has no "\r" left.
    const log = 'one more line\r\n'.repeat(20_000)
    await page.evaluate((text) => {
      program.chat.files.paste = async () => ({ ok: true, value: { kind: 'text', text } })
    }, log)
    await input.fill('see: ?')
    // Puts the caret before the question mark, so that the paste has text on both sides.
    await input.press('ArrowLeft')
    await input.press('Control+v')

    const text = `see: ${log.replaceAll('\r', '')}?`
    await page.waitForFunction(
      (text) => program.chat.thread().query.get().composer.text === text,
      text,
    )
    await page.keyboard.type('!')
    // The caret has to follow the pasted text: "!" lands after its last line break and before the
    // "?".
    expect((await input.inputValue()).slice(-7)).toBe('line\n!?')
  })

  it('gives a text back that is too long, to go on where the caret was', async () => {
    const { page, input } = await open(fakeHistory(3))
    // Refuses only the sending; every other command, such as a change of the text, still goes
    // through.
    await page.evaluate(() => {
      program.chat.thread().refuse = ({ action }) =>
        action === 'submit-composer' ? 'ERR_MESSAGE_TOO_LONG' : undefined
    })
    await input.fill('far too much')
    await input.press('Home')
    // Home and one step to the right put the caret after the "f".
    await input.press('ArrowRight')
    await input.press('Enter')
    await page.getByRole('alertdialog', { name: '消息过长' }).waitFor()
    await page.keyboard.press('Escape')

    // Typed without a click into the field, so closing the dialog must have given back both the
    // focus and the caret.
    await page.keyboard.type('!')
    expect(await input.inputValue()).toBe('f!ar too much')
  })
})
