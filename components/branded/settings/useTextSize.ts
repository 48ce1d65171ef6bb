import { useWindowDimensions } from 'react-native';

/** Sizes for the narrow columns of this page: smaller on phones that are narrower than usual, in half points. */
export function useTextSize(): (base: number) => number {
  const { width } = useWindowDimensions();
  const scale = Math.min(1, Math.max(0.82, width / 390));
  return (base) => Math.round(base * scale * 2) / 2;
}
