import {router} from 'expo-router';
import type {LyingMaterial} from '#/reports/lines/lying-material';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted} from '#/ui/kit/Text';

/** Asks after the material that would otherwise never be billed. */
export function LyingCard({lying: {text, way}}: {lying: LyingMaterial}) {
  return (
    <Card>
      <Muted>{text}</Muted>
      <Button title={way.label} kind="secondary" onPress={() => router.push(way.route)} />
    </Card>
  );
}
