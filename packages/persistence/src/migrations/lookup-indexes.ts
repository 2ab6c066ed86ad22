/** A message's place in its conversation. Rows without a clock value stand by their time. */
export const ORDER_KEY: readonly string[] = [
  'coalesce(order_l, ts)',
  'coalesce(order_c, 0)',
  "coalesce(order_dev, '~~')",
  'coalesce(order_seq, 0)',
]

/** The payload of a message that has a nonce, and where that stands in it. */
export const HAS_NONCE = `payload GLOB '{"nonce":*'`
export const NONCE = "json_extract(payload, '$.nonce')"

/** No step of its own: other builds open the same file, and know it by its version. */
export const LOOKUP_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_msg_conv_order ON message(conv_id, ${ORDER_KEY});
  CREATE INDEX IF NOT EXISTS idx_msg_device ON message(order_dev, ts, conv_id);
  CREATE INDEX IF NOT EXISTS idx_msg_own ON message(ts) WHERE from_me = 1;
  CREATE INDEX IF NOT EXISTS idx_msg_nonce ON message(${NONCE}) WHERE ${HAS_NONCE};
  CREATE INDEX IF NOT EXISTS idx_msg_status ON message(conv_id, sent_dev, status) WHERE from_me = 1;
`
