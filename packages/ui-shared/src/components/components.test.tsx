/*
 * Renders the components into a test page and checks inline styles, focus and callbacks. The font
 * tables run once under the system font policy and once with that policy lifted by an inner
 * provider. The last tests drive a button and a switch as a user would.
 */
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

// The program's faces turn into weights here, but a weight in the style wins: bold stands for 700,
// yet 600 stays. A face that is not in WEIGHTS returns before the policy touches it.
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

/** On the page, a text without a policy. */
function drawnInNoto(content: string, style: TextStyle, numberOfLines?: number) {
  // The inner provider has no policy, so it sets the context back to undefined and the system font
  // around it no longer applies.
  render(
    <DesktopTypography>
      <TextFontProvider>
        <AppText style={style} numberOfLines={numberOfLines}>
          {content}
        </AppText>
      </TextFontProvider>
    </DesktopTypography>,
  )
  return screen.getByText(content).style
}

// 550 lies between the limits 500 and 600 and gives the medium face. 'lighter' parses to NaN,
// fails both comparisons and ends at the regular one. The weight is taken out of the style once it
// has chosen the face.
it.each<[string, TextStyle, string]>([
  ['the one it names', { fontFamily: FontFamily.medium }, FontFamily.medium],
  ['the one of its weight', { fontWeight: '550' }, FontFamily.medium],
  ['the bold one', { fontWeight: 'bold' }, FontFamily.bold],
  ['the regular one', { fontWeight: 'lighter' }, FontFamily.regular],
])('draws in a face of the program where nobody decides otherwise: %s', (_, style, face) => {
  const { fontFamily, fontWeight } = drawnInNoto('text', style)
  // Names may be in a script that the face lacks.
  expect([fontFamily, fontWeight]).toEqual([`${face}, sans-serif`, ''])
})

// At size 14 the natural line is 1.448 * 14 = 20.27, rounded up to 21. A single line of 20
// therefore grows by 1 and gives back half a pixel in each margin. Tall scripts need 1.45 * 14,
// also 21, and are handled before the check for frames, so the border changes nothing for
// Vietnamese.
it.each<[string, string, TextStyle, number | undefined, Partial<CSSStyleDeclaration>]>([
  ['an emoji below the line', 'text', { lineHeight: 20 }, undefined, { paddingBottom: '1px' }],
  ['a single line', 'text', { lineHeight: 20 }, 1, { lineHeight: '21px', marginTop: '-0.5px' }],
  ['Vietnamese', 'việc', { lineHeight: 20, border: '1px' }, 1, { lineHeight: '21px' }],
  ['Thai in a high line', 'ไทย', { lineHeight: 22 }, undefined, { lineHeight: '22px' }],
  ['nothing on a ground', 'text', { lineHeight: 20, background: 'red' }, 1, { lineHeight: '20px' }],
])('gives the tall faces of the program room for %s', (_, content, style, lines, expected) => {
  expect(drawnInNoto(content, { fontSize: 14, ...style }, lines)).toMatchObject(expected)
})

it.each(['disabled', 'loading'])(
  'keeps the focus on a button that is %s, and does nothing',
  async (state) => {
    const press = vi.fn()
    render(<PrimaryButton label="Send" onPress={press} {...{ [state]: true }} />)
    const user = userEvent.setup()

    // Tab reaches the button because it is blocked by aria-disabled and not by the disabled
    // attribute. Enter and the click both arrive at onClick, which has to hold back onPress
    // itself.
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
