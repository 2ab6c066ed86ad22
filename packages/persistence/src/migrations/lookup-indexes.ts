/**
 * No step of its own: other builds open the same file, and know its version. The first one lists a
 * conversation in the order of its messages, which is why it repeats that order's expressions.
 */
export const LOOKUP_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_msg_conv_order ON message(
    conv_id,
    coalesce(order_l, ts),
    coalesce(order_c, 0),
    coalesce(order_dev, '~~'),
    coalesce(order_seq, 0)
  );
  CREATE INDEX IF NOT EXISTS idx_msg_device ON message(order_dev, ts, conv_id);
  CREATE INDEX IF NOT EXISTS idx_msg_own ON message(ts) WHERE from_me = 1;
`
