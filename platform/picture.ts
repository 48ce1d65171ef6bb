import { type ImageSourcePropType } from 'react-native';

/** Phones pick the size that fits their screen by themselves. */
export function inFullSharpness<Key extends string>(
  pictures: Record<Key, ImageSourcePropType>,
): Readonly<Record<Key, ImageSourcePropType>> {
  return pictures;
}
