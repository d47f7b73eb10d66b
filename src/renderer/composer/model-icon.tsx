import { Box } from 'lucide-react';
import type { ModelOption } from '#shared/agent/runtime';
import styles from './model-icon.module.css';

const MODEL_FAMILIES = ['deepseek', 'minimax', 'kimi', 'sarlin', 'glm'];

export function ModelIcon({ model }: { model: ModelOption }) {
  const family = modelFamilyOf(model);
  return family ? (
    <i className={styles.family} aria-hidden>
      {family.charAt(0).toUpperCase()}
    </i>
  ) : (
    <Box />
  );
}

function modelFamilyOf({ id, label }: ModelOption): string | undefined {
  const name = `${id} ${label}`.toLowerCase();
  return MODEL_FAMILIES.find((family) => name.includes(family));
}
