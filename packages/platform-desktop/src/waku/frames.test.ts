/*
 * Pins the frame codecs to exact bytes, written out by hand in hex, so that a wrong field number
 * or number encoding shows up without a relay.
 */
import { hexToBytes as fromHex, bytesToHex as hex } from '@quorl/app-core/lib'
import { expect, it } from 'vitest'
import { filterRequest, filterResponse, messagePush, pushRpc } from './frames.ts'

it('writes requests as relays read them', () => {
  const message = { payload: fromHex('01'), contentTopic: 'a', timestamp: 1e9, ephemeral: true }
  const push = { requestId: 'r', request: { pubsubTopic: 'p', message } }
  const payload = '0a0101'
  const topic = '120161'
  // The timestamp 1e9 is doubled to 2e9, whose varint is `80a8d6b907`, after the tag `50` for
  // field 10.
  expect(hex(pushRpc.encode(push))).toBe(
    `0a0172 1214 0a0170 120f ${payload}${topic} 5080a8d6b907 f80101`.replaceAll(' ', ''),
  )
  const filter = { requestId: 'r', type: 1, pubsubTopic: 'p', contentTopics: ['a', 'b'] }
  expect(hex(filterRequest.encode(filter))).toBe('0a017210015201705a01615a0162')
})

it('reads what relays answer and push', () => {
  // `9403` is 404: 0x14 plus 3 times 128.
  expect(filterResponse.decode(fromHex('0a01725094035a026e6f'))).toEqual({
    requestId: 'r',
    statusCode: 404,
    statusDesc: 'no',
  })
  // The success field is missing here and has to read as false.
  expect(pushRpc.decode(fromHex('0a01721a0412026e6f'))).toEqual({
    requestId: 'r',
    response: { isSuccess: false, info: 'no' },
  })
  expect(messagePush.decode(fromHex('0a060a0101120161120170'))).toEqual({
    pubsubTopic: 'p',
    message: { payload: fromHex('01'), contentTopic: 'a' },
  })
})
