export {
  genericProductName,
  PAY_METHOD_LABEL,
  payMethodLabel,
  PRODUCT_NAME_FALLBACK,
  productName,
  productNameKey,
  productNames,
  type ProductNames,
} from './names';
export { fetchProducts, readProducts, type SubscriptionProduct } from './products';
