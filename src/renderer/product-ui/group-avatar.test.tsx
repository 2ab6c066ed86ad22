/*
 * Draws one avatar again and again with other props and lists its images in order, to see which
 * picture stands in for which.
 */
import { fireEvent, render } from '@testing-library/react'
import { expect, it } from 'vitest'
import { GroupAvatar } from './index.ts'

it('falls back to the colours of the group while its picture fails', () => {
  const draw = (url?: string, groupId?: string) => (
    <GroupAvatar kind="privacy" size={40} url={url} groupId={groupId} />
  )
  const { container, rerender } = render(draw('one', 'abc'))
  const drawn = () =>
    [...container.querySelectorAll('img, svg')].map(
      (element) => element.getAttribute('src') ?? 'glyph',
    )
  const badge = './shell-assets/privacy-badge-row.svg'
  // Events of the testing library are sent by hand, so no picture has to be loaded.
  const fail = () => fireEvent.error(container.querySelectorAll('img')[0] ?? container)

  expect(drawn()).toEqual(['one', badge])
  fail()
  expect(drawn()).toEqual(['glyph', badge])
  rerender(draw('two', 'abc'))
  expect(drawn()).toEqual(['two', badge])
  // The address that failed is remembered across another one, so it is not tried again.
  rerender(draw('one', 'abc'))
  expect(drawn()).toEqual(['glyph', badge])
  rerender(draw())
  expect(drawn()).toEqual(['./shell-assets/privacy-avatar-row.svg'])
})
