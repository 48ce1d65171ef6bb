/*
 * Lists the outcome of a content probe with two lines for each site: the verdict above, the
 * figures below. The wording, the colours and the number formats come from site-result, so this
 * code only arranges them.
 */
import { StyleSheet, Text, View } from 'react-native';

import { BrandColors, radius, space, steadyDigits, type } from '@/components/theme';
import type { ContentProbeSiteResult } from '@/utils/probes/records';

import { siteDetail, statusForResult } from './site-result';

/**
 * `accessible` joins the entry into one element for a screen reader. The icon is hidden from it
 * because the status text already says the same in words.
 */
function SiteLine({ site, testID }: { site: ContentProbeSiteResult; testID: string }) {
  const { icon, color, label } = statusForResult(site);
  return (
    <View accessible testID={testID}>
      <View style={styles.line}>
        <Text aria-hidden style={[styles.icon, { color }]}>
          {icon}
        </Text>
        <Text numberOfLines={1} style={styles.site}>
          {site.label}
        </Text>
        <Text style={[styles.status, { color }]}>{label}</Text>
      </View>
      <Text style={styles.detail}>{siteDetail(site)}</Text>
    </View>
  );
}

/** One line for each probed site; its identifier is `testID`, a dot and the site's label. */
export function SiteResults({ sites, testID }: { sites: readonly ContentProbeSiteResult[]; testID: string }) {
  // Without this an empty result would still show the border and padding of the list as an empty
  // box.
  if (sites.length === 0) return null;
  // The label is both the key and the end of the identifier, so no two sites in a list may share
  // one.
  return (
    <View style={styles.list}>
      {sites.map((site) => (
        <SiteLine key={site.label} site={site} testID={`${testID}.${site.label}`} />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  list: { gap: space.sm, padding: 12, borderRadius: radius.md, borderWidth: 1, borderColor: BrandColors.divider },
  line: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  icon: { ...type.label, fontWeight: '700', minWidth: 18, textAlign: 'center' },
  site: { ...type.label, flex: 1, color: BrandColors.textPrimary },
  status: { ...type.label, fontWeight: '700' },
  detail: { ...type.caption, ...steadyDigits, color: BrandColors.textMuted, textAlign: 'right' },
});
