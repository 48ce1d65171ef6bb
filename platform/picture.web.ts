import { type ImageSourcePropType } from 'react-native';

/** The bundler hands a browser the smallest size only, though the largest lies beside it. */
export function inFullSharpness<Key extends string>(
  pictures: Record<Key, ImageSourcePropType>,
): Readonly<Record<Key, ImageSourcePropType>> {
  const sharp = { ...pictures };
  for (const key in pictures) {
    const picture = pictures[key];
    if (typeof picture !== 'object' || !('uri' in picture)) continue;
    sharp[key] = { ...picture, uri: picture.uri?.replace(/\.png$/, '@3x.png') };
  }
  return sharp;
}
