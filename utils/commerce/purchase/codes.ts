/** Null, the code of a reply that names none, is in no set. */
type CodeSet = ReadonlySet<string | null>;

/** The member signed out, or another signed in, between two steps. The app's own code. */
export const ACCOUNT_CHANGED = 'ACCOUNT_CHANGED';
/** An earlier attempt is in doubt, so nothing was sent. The app's own code. */
export const PENDING_UNCERTAIN = 'PENDING_UNCERTAIN';
/** The automatic recovery has given the attempt up. The app's own code. */
export const RECOVER_CAP = 'RECOVER_CAP';

export const ATTEMPT_NOT_FOUND = 'PAYMENT_ATTEMPT_NOT_FOUND';
export const IDEMPOTENCY_CONFLICT = 'IDEMPOTENCY_CONFLICT';
/** The order of this attempt is still being made. */
export const ORDER_PENDING_RECOVERY = 'ORDER_CREATE_PENDING_RECOVERY';

/** Refusals that prove that this request made no order. */
export const CREATE_REJECT_CODES: CodeSet = new Set([
  'INVALID_PURCHASE_REQUEST',
  'DEVICE_NOT_AUTHORIZED',
  'PRODUCT_UNAVAILABLE',
  'BENEFIT_MIGRATION_REQUIRED',
  'OPEN_ORDER_LIMIT_REACHED',
  'ORDER_CREATE_RATE_LIMITED',
]);

export const CHECKOUT_REJECT_CODES: CodeSet = new Set([...CREATE_REJECT_CODES, 'POLICY_TRANSITION_REQUIRED']);

/** There is an order already; the refusal may name it. */
export const CHECKOUT_EXISTING_CODES: CodeSet = new Set(['CHECKOUT_ALREADY_SUBMITTED', 'QUOTA_RESET_PAYMENT_PENDING']);

/** After these an order may exist or arise, also when a lookup finds none yet. */
export const DOUBTFUL_CODES: CodeSet = new Set([
  ...CHECKOUT_EXISTING_CODES,
  ORDER_PENDING_RECOVERY,
  IDEMPOTENCY_CONFLICT,
]);

/** The preview no longer holds. */
export const CHECKOUT_STALE_CODES: CodeSet = new Set([
  'CHECKOUT_STALE',
  'QUOTA_GENERATION_CHANGED',
  'POLICY_TRANSITION_REQUIRED',
]);

/** The state of the member's quota forbids the purchase. */
export const QUOTA_BLOCK_CODES: CodeSet = new Set([
  'QUOTA_NOT_EXHAUSTED',
  'QUOTA_UNAVAILABLE',
  'QUOTA_POLICY_UNAVAILABLE',
  'SUBSCRIPTION_EXPIRED',
]);

/** Why a paid traffic reset will never be applied. */
export const RESET_STOP_REASONS: CodeSet = new Set([
  'SUBSCRIPTION_EXPIRED',
  'QUOTA_GENERATION_CHANGED',
  'QUOTA_ALREADY_RESET',
  'QUOTA_NOT_EXHAUSTED',
]);
