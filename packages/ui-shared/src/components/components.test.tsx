import { render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, it, vi } from 'vitest'
import { FontFamily } from '../theme/index.ts'
import {
  AppText,
  DesktopTypography,
  PrimaryButton,
  TextFontProvider,
  type TextStyle,
  Toggle,
} from './index.ts'

const SYSTEM = 'system-ui, sans-serif'

it.each<[string, TextStyle, string, string]>([
  ['a face of the program as its weight', { fontFamily: FontFamily.medium }, SYSTEM, '500'],
  ['a weight of its own', { fontFamily: FontFamily.bold, fontWeight: 600 }, SYSTEM, '600'],
  ['no face', { fontWeight: 500 }, SYSTEM, '500'],
  ['a foreign face as it is', { fontFamily: FontFamily.monoRegular }, 'RobotoMono-Regular', ''],
])('draws in the font of the system: %s', (_, style, fontFamily, fontWeight) => {
  render(
    <DesktopTypography>
      <AppText style={{ ...style, lineHeight: 20 }}>text</AppText>
    </DesktopTypography>,
  )
  const drawn = screen.getByText('text').style
  expect([drawn.fontFamily, drawn.fontWeight, drawn.lineHeight]).toEqual([
    fontFamily,
    fontWeight,
    '20px',
  ])
})

it('draws in the faces of the program where nobody decides otherwise', () => {
  render(
    <DesktopTypography>
      <TextFontProvider>
        <AppText style={{ fontFamily: FontFamily.medium }}>text</AppText>
      </TextFontProvider>
    </DesktopTypography>,
  )
  expect(screen.getByText('text').style.fontFamily).toBe(FontFamily.medium)
})

it.each(['disabled', 'loading'])(
  'keeps the focus on a button that is %s, and does nothing',
  async (state) => {
    const press = vi.fn()
    render(<PrimaryButton label="Send" onPress={press} {...{ [state]: true }} />)
    const user = userEvent.setup()

    await user.tab()
    await user.keyboard('{Enter}')
    await user.click(screen.getByRole('button'))

    expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Send' }))
    expect(press).not.toHaveBeenCalled()
  },
)

it('lets the owner of a switch decide', async () => {
  const ask = vi.fn()
  render(<Toggle value={false} onValueChange={ask} accessibilityLabel="Sound" />)

  await userEvent.click(screen.getByRole('switch', { name: 'Sound', checked: false }))

  expect(ask.mock.calls).toEqual([[true]])
  expect(screen.getByRole('switch', { checked: false })).toBeDefined()
})
