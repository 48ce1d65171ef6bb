import { Image, type ImageSourcePropType, type ImageStyle, type StyleProp } from 'react-native';

interface IconImageProps {
  source: ImageSourcePropType | undefined;
  size?: number;
  /** Recolours the picture; without it the picture shows as drawn. */
  color?: string;
  style?: StyleProp<ImageStyle>;
}

/** A square picture beside a text that already says what it shows, hence silent to assistive technology. */
export function IconImage({ source, size = 24, color, style }: IconImageProps) {
  if (source === undefined) return null;
  return (
    <Image
      accessible={false}
      aria-hidden
      resizeMode="contain"
      source={source}
      style={[{ width: size, height: size }, style]}
      tintColor={color}
    />
  );
}
