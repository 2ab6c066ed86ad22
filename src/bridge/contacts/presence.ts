/** When somebody was last there, as coarse as they let others know. */
export type ContactPresence =
  | {
      readonly kind: 'seen'
      readonly bucket: 'online' | 'recent' | 'yesterday' | 'weekday' | 'n_days_ago' | 'earlier'
    }
  | { readonly kind: 'unknown' }
