/*
 * Checks the making of a group from two sides: two tests drive a page with the keyboard and an
 * input method, the others call `createGroupCreation` directly. A fake records the commands it
 * gets and lets a test set the progress by hand, so failures come exactly when they are wanted.
 * The page tests look at dialogs, focus and commands, the direct ones at commands, toasts and
 * callbacks.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import type { GroupCreateSnapshot } from '../../../bridge/groups/index.ts'
import { browserForTests } from '../../testing/browser-for-tests.ts'
import { fakeGroupCreation } from '../../testing/fake-group-creation.ts'
import { keyboardOf } from '../../testing/keyboard.ts'
import { ACCOUNT } from '../../testing/open-page.ts'
import { createGroupCreation } from './group-creation.ts'

const browser = browserForTests()

it('leads to a new group by keyboard, and gives the focus back', async () => {
  const page = await browser.open('least', { account: ACCOUNT })
  onTestFinished(() => page.close())
  const { press, focused, reach } = keyboardOf(page)
  const create = page.getByRole('button', { name: '创建', exact: true })
  await reach('新建聊天')
  // The first Enter opens the menu of the button, the second takes its first entry, the ordinary
  // group.
  await press('Enter', 'Enter')
  await page.getByRole('checkbox', { name: 'Person 1', exact: true }).waitFor()
  expect(await focused()).toBe('搜索 DID/用户名')
  // Tab leads from the search into the list; there each arrow moves by a row and Space chooses it,
  // which makes two people.
  await press('Tab', 'ArrowDown', 'Space', 'ArrowDown', 'Space')
  await reach('下一步')
  await press('Enter')

  // The two chosen people and the user: `selectedContactIds.length + 1` is 3.
  await page.getByText('含你共 3 名成员').waitFor()
  // Goes in as one insertion, so the commands below have one `set-name` and not one for each
  // character.
  await page.keyboard.insertText('周末')
  await reach('点击设置群头像')
  await press('Enter', 'Enter')
  await page.getByRole('button', { name: '情绪 2' }).press('Enter')
  await reach('设为头像')
  await press('Enter')
  await create.press('Enter')
  await page.getByText('正在创建群聊').waitFor()
  // Must do nothing while the group is being made, or the failure would have no dialog to appear
  // in.
  await press('Escape')
  await page.evaluate(() => {
    const error = { code: 'ERR_GROUP_CREATE_FAILED' } as const
    program.groupCreation.change({ progress: { status: 'create-failed', requestId: '1', error } })
  })
  await page.getByText('群聊创建失败').waitFor()
  await press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  expect(await focused()).toBe('新建聊天')
  // The complete order of commands: neither opening the pictures nor leaving by Escape adds one.
  const asked = await page.evaluate(() => program.groupCreation.commands)
  expect(asked.map(({ action }) => action)).toEqual([
    'select-contact',
    'select-contact',
    'next',
    'set-name',
    'set-avatar',
    'submit',
  ])

  // The focus is back on the button, so this begins a second group. Its dialog then has to go
  // along with the conversations, without being closed by hand.
  await press('Enter', 'Enter')
  await page.getByRole('dialog').waitFor()
  await page.evaluate(() => {
    const error = { code: 'ERR_UNAUTHENTICATED' } as const
    program.conversations.query.emit({ kind: 'error', error })
  })
  await page.getByRole('dialog').waitFor({ state: 'detached' })
}, 60_000)

it('tells of a name what fits, however an input method spells it', async () => {
  const page = await browser.open('least', { account: ACCOUNT })
  onTestFinished(() => page.close())
  const { press, reach } = keyboardOf(page)
  await reach('新建聊天')
  await press('Enter')
  await page.getByRole('menuitem', { name: '新建隐私群' }).click()
  const name = page.getByRole('textbox', { name: '群名称' })
  const method = await page.context().newCDPSession(page)
  // With 28 characters one more still fits, but the six letters of the spelling make 34, which is
  // too long to be sent.
  await name.fill('周'.repeat(28))

  const spelled = { text: 'zhoumo', selectionStart: 6, selectionEnd: 6 }
  await method.send('Input.imeSetComposition', spelled)
  expect(await name.inputValue()).toContain('zhoumo')
  await press('Enter') // chooses what the input method proposes
  await method.send('Input.insertText', { text: '末' })
  // The composition is over by now, so this Enter submits, unlike the one before it.
  await press('Enter')
  await page.getByText('正在创建群聊').waitFor()
  const sent = await page.evaluate(() => program.groupCreation.commands)
  expect(sent).toEqual([
    ...['周'.repeat(28), `${'周'.repeat(28)}末`].map((name) => ({ action: 'set-name', name })),
    { action: 'submit' },
  ])
}, 60_000)

/** A form for a privacy group that is called "a". */
async function openCreation() {
  // `fail` writes a warning for each refused command, which is expected here and kept out of the
  // output.
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const session = { account: 'did:vq:alice', generation: 1 }
  const fake = fakeGroupCreation(session)
  const [onClose, onCreated, onError] = [vi.fn(), vi.fn(), vi.fn()]
  const control = createGroupCreation({
    open: fake.create,
    session,
    kind: 'privacy',
    labels: { operationFailed: 'refused', uploadFailed: 'not uploaded' },
    onClose,
    onCreated,
    onError,
  })
  // The flow opens asynchronously, and the tests act only once its first snapshot is there.
  await vi.waitFor(() => expect(control.view.get().data).toBeDefined())
  control.rename('a')
  const show = (progress: GroupCreateSnapshot['progress']) => fake.change({ progress })
  const told = () => control.toasts.view.get().request?.message
  return { fake, control, show, told, onClose, onCreated, onError }
}

it('submits once, and tells once of each picture that did not get through', async () => {
  const { fake, control, show, told, onClose, onCreated } = await openCreation()
  const submits = () => fake.commands.filter(({ action }) => action === 'submit').length
  const fail = (requestId: string) =>
    show({ status: 'avatar-failed', requestId, error: { code: 'ERR_GROUP_AVATAR_UPLOAD' } })
  control.submit()
  // Comes before any answer to the first, so `isSubmitting` drops it.
  control.submit()
  fail('1')
  expect([submits(), told()]).toEqual([1, 'not uploaded'])

  control.toasts.clear()
  // The same `requestId` is a repeated state and no new failure, so the cleared toast stays away.
  fail('1')
  expect(told()).toBeUndefined()
  control.submit()
  // The first failure made `submit` possible again, and this id hasn't been told yet: hence two
  // submits and a new toast.
  fail('2')
  expect([submits(), told()]).toEqual([2, 'not uploaded'])
  show({ status: 'created', requestId: '3', conversationId: 'c' })
  expect(onCreated.mock.calls).toEqual([['c']])
  // A group that was made is reported through `onCreated` alone, and closing is left to whoever
  // handles that.
  expect(onClose).not.toHaveBeenCalled()
})

it('says that something was refused, but goes quietly with its session', async () => {
  const { fake, control, told, onClose, onError } = await openCreation()
  fake.refuse = () => 'ERR_FILE_GRANT'
  await control.avatars.pick()
  expect(told()).toBe('refused')
  fake.emit({ kind: 'invalidated' })
  expect([onClose, onError].map(({ mock }) => mock.calls.length)).toEqual([1, 0])
})
