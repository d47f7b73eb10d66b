import { ImagePlus, X } from 'lucide-react';
import { FEEDBACK_ATTACHMENT_MAX_COUNT, FEEDBACK_ATTACHMENT_TYPES } from '#shared/bridge/feedback';
import type { FeedbackImage } from './feedback-images.ts';
import styles from './image-picker.module.css';

interface ImagePickerProps {
  images: readonly FeedbackImage[];
  disabled: boolean;
  onAdd(files: File[]): void;
  onRemove(id: string): void;
}

export function ImagePicker({ images, disabled, onAdd, onRemove }: ImagePickerProps) {
  return (
    <div className={styles.images}>
      {images.map(({ id, name, previewUrl }) => (
        <div key={id} className={styles.image} title={name}>
          <img src={previewUrl} alt={name} />
          <button
            type="button"
            className={styles.remove}
            aria-label={`移除 ${name}`}
            data-series="remove-image"
            disabled={disabled}
            onClick={() => onRemove(id)}
          >
            <X />
          </button>
        </div>
      ))}
      {images.length < FEEDBACK_ATTACHMENT_MAX_COUNT && (
        <label className={styles.add} title="添加图片，也可以直接粘贴截图">
          <ImagePlus />
          <input
            type="file"
            aria-label="添加图片"
            accept={FEEDBACK_ATTACHMENT_TYPES.join()}
            multiple
            disabled={disabled}
            onChange={({ target }) => {
              onAdd([...(target.files ?? [])]);
              // Reset, so that the same file can be chosen again after it is removed.
              target.value = '';
            }}
          />
        </label>
      )}
    </div>
  );
}
