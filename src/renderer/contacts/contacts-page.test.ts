/*
 * Drives the contacts page in a real browser, mostly by keyboard, against fake contacts that live
 * inside the page. `openContacts` opens the page, goes to the contacts tab and waits for a first
 * row, so a test starts with a filled list. Tests reach the fake through `program.contacts`, to
 * set people, refuse commands or read the log of what was sent. What the page complains about is
 * collected throughout and checked when a test ends.
 */
import { expect, it, onTestFinished } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { fakePeople } from '../testing/fake-contacts.ts'
import { keyboardOf } from '../testing/keyboard.ts'
import { ACCOUNT } from '../testing/open-page.ts'
import { followToasts } from '../testing/toasts.ts'

const browser = browserForTests()

/** The contacts of somebody who has many, or a few of each kind. */
async function openContacts(count?: number) {
  const complaints: string[] = []
  const page = await browser.open('least', { account: ACCOUNT }, (line) => complaints.push(line))
  // Closes the page before looking at the complaints, so that those from its last moments count
  // too. Lines with `command_failed` are let through, since a refused command is part of what is
  // tested.
  onTestFinished(async () => {
    await page.close()
    expect(complaints.filter((line) => !line.includes('command_failed'))).toEqual([])
  })
  // The function runs inside the page and cannot see this file's variables, so the people go in as
  // its argument. Without a count the fake keeps the people it starts with.
  if (count) await page.evaluate((people) => program.contacts.setPeople(people), fakePeople(count))
  const { press, focused, reach } = keyboardOf(page)
  await reach('联系人')
  await press('Enter')
  const list = page.getByRole('group', { name: '联系人' })
  await list.getByRole('button').first().waitFor()
  // `selected` is a locator and looks anew at each use, so it finds whoever is selected by then.
  return {
    page,
    press,
    focused,
    reach,
    list,
    told: await followToasts(page),
    selected: page.getByRole('button', { pressed: true }),
  }
}

it('finds, adds and names somebody by keyboard, and opens the chat', async () => {
  const { page, press, focused, reach, list, told, selected } = await openContacts()
  await reach('对话')
  await press('Enter')
  await reach('新建聊天')
  await press('Enter', 'End')
  expect(await focused()).toBe('新建联系人')
  await press('Enter')
  expect(await focused()).toBe('搜索 DID / 用户名')
  await page.keyboard.type('@xiaohong')
  await press('Enter')
  await page.getByRole('button', { name: /xiaohong/ }).waitFor()
  // Tab leads from the search field to the person found, and Enter chooses them.
  await press('Tab', 'Enter')

  await page.getByRole('heading', { name: '小红' }).waitFor()
  await reach('添加为联系人')
  await press('Enter')
  expect(await focused()).toBe('备注名（可选）')
  await page.keyboard.type('红红')
  await press('Enter')
  await list.getByRole('button', { name: '红红' }).waitFor()
  await told('已添加到联系人')
  expect(await selected.textContent()).toBe('红红')

  await reach('DID')
  await press('Shift+F10')
  expect(await focused()).toBe('复制 DID')
  await press('Enter')
  await told('DID 已复制')
  // Closing the menu has to give the focus back to where it was opened.
  expect(await focused()).toBe('DID')

  await page.getByRole('button', { name: '发消息' }).click()
  await page.getByRole('textbox', { name: '输入消息' }).waitFor()
})

it('leaves the dialog open with a word about what failed, and lets the user try again', async () => {
  const { page, press, focused, told, list } = await openContacts()
  await page.getByRole('button', { name: /韩梅梅/ }).click()
  await page.getByRole('button', { name: '更多' }).click()
  await press('Enter')
  expect(await focused()).toBe('编辑备注名')
  await page.keyboard.press('Control+A')
  await page.keyboard.type('梅')
  // Refuses just the saving of the remark; opening the editor and typing still work.
  await page.evaluate(() => {
    program.contacts.refuse = ({ action }) => (action === 'submit-editor' ? 'ERR_BUSY' : undefined)
  })
  await press('Enter')
  await told('备注保存失败，请重试')

  await page.evaluate(() => {
    program.contacts.refuse = () => undefined
  })
  // Enter goes in without focusing or typing anything again, which works only if the dialog has
  // kept both the focus and the text.
  await press('Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect([await focused(), await list.getByRole('button', { name: /^梅/ }).count()]).toEqual([
    '更多',
    1,
  ])
})

it('takes from an input method what the user has settled on, and no key before that', async () => {
  const { page, press } = await openContacts()
  await page.getByRole('button', { name: /韩梅梅/ }).click()
  await page.getByRole('button', { name: '更多' }).click()
  await press('Enter', 'Control+A')
  // Composition events cannot be made with Playwright's keyboard, so they are sent through the
  // DevTools protocol.
  const method = await page.context().newCDPSession(page)
  const remark = page.getByRole('textbox', { name: '编辑备注名' })
  const sent = () => page.evaluate(() => program.contacts.log.slice(-1))

  // While "mei" is being composed the field shows it, but the last command is still the one that
  // began the editing. Only the settled text is sent.
  await method.send('Input.imeSetComposition', { text: 'mei', selectionStart: 3, selectionEnd: 3 })
  expect([await remark.inputValue(), await sent()]).toEqual(['mei', ['begin-edit-remark']])
  await method.send('Input.insertText', { text: '美' })
  expect([await remark.inputValue(), await sent()]).toEqual(['美', ['set-remark']])
  await press('Enter')
  await page.getByRole('heading', { name: '美' }).waitFor()
})

it('leads to each letter by mouse and by keyboard', async () => {
  const { page, press, list, reach, focused } = await openContacts(260)
  await reach('排序')
  // Changes to the order by name, as the letters are not there in the other one.
  await press('Enter', 'ArrowDown', 'Enter')
  expect(await focused()).toBe('排序')
  const rail = page.getByRole('navigation', { name: '按姓名' })
  const letter = (name: string) => rail.getByRole('button', { name, exact: true })
  const current = () => rail.locator('[aria-current=true]').textContent()
  // Asks what is really drawn near the top of the list, below the letter's heading, instead of
  // trusting the scroll offset.
  const first = () =>
    list.evaluate((area) => {
      const { left, top } = area.getBoundingClientRect()
      return document.elementFromPoint(left + 60, top + 50)?.closest('button')?.textContent
    })
  await letter('A').waitFor()
  expect(await current()).toBe('A')

  const [from, to] = [await letter('C').boundingBox(), await letter('M').boundingBox()]
  if (!from || !to) throw new Error('There are no letters')
  await page.mouse.move(from.x + 8, from.y + 8)
  await page.mouse.down()
  // 260 people over 26 letters make ten for each, so C begins with person 20 and M with person
  // 120.
  expect([await current(), await first()]).toEqual(['C', 'C 20'])
  // The pointer ends 100 pixels left of the rail: a drag that began on a letter goes on outside
  // it, by height alone.
  await page.mouse.move(to.x - 100, to.y + 8, { steps: 20 })
  await page.mouse.up()
  expect([await current(), await first()]).toEqual(['M', 'M 120'])

  await letter('M').focus()
  await press('End', 'Enter')
  expect(await current()).toBe('Z')
  await press('ArrowUp', 'Enter')
  expect(await current()).toBe('Y')
  await list.evaluate((area) => area.scrollTo(0, 0))
  // Scroll events arrive after the scrolling, so the letter is polled for.
  await expect.poll(current).toBe('A')
})
